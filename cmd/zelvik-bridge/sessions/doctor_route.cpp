/*
 * Answers the doctor request: it checks the method and the sign-in, normalises the query, lists
 * the registered instances within a time limit, and has localDoctorChecks judge them. The finished
 * report is validated before it is sent.
 */
#include "sessions/doctor_route.h"

#include "sessions/admission.h"
#include "sessions/doctor_checks.h"
#include "sessions/runtime_http.h"

namespace zelvik::sessions {

namespace {

airuntime::DoctorRequest readDoctorRequest(http::Request const& request)
{
    return airuntime::NormalizeDoctorRequest({
        .Mode = request.queryValue("mode"),
        .Feature = request.queryValue("feature"),
        .Surface = request.queryValue("surface"),
        .Provider = request.queryValue("provider"),
        .Adapter = request.queryValue("adapter"),
        .Transport = request.queryValue("transport"),
        .Location = request.queryValue("location"),
        .FailureCode = request.queryValue("failureCode"),
        .SetupRequirement = request.queryValue("setupRequirement"),
    });
}

void handleAIRuntimeDoctor(ConfigStore const& config, runtime::localAIRuntimeRegistry& registry, Clock const& clock,
    http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "GET"))
        return;
    if (auto const caller = signedInCaller(config); !caller)
        return writeLocalAIRuntimeError(reply, caller.error());

    auto const asked = readDoctorRequest(request);
    auto const checkedAt = clock.now();
    // A failed listing is passed on as it is and becomes a failed check, so the reply can still be
    // a 200 with a report.
    auto checks
        = localDoctorChecks(asked, registry.Instances(request.context.withTimeout(providerListTimeout)), checkedAt);
    // The clock is read again because the listing may have taken a while, so this time can be
    // later than the one on the checks.
    auto const report = airuntime::FinalizeDoctorReport(asked.Mode, std::move(checks), /*localOnly=*/true, clock.now());
    if (!airuntime::ValidateAIRuntimeDoctorReport(report))
        return writeLocalAIRuntimeError(reply, 503);
    http::writeJSON(reply, 200, report);
}

} // namespace

api::Route doctorRoute(ConfigStore const& config, runtime::localAIRuntimeRegistry& registry, Clock const& clock)
{
    // The handler keeps references, so config, registry and clock have to outlive the route.
    return { "/ai-runtime/doctor", runtimeGuard(), api::Profile::Desktop,
        std::bind_front(handleAIRuntimeDoctor, std::cref(config), std::ref(registry), std::cref(clock)) };
}

} // namespace zelvik::sessions
