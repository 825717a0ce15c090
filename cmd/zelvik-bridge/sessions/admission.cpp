#include "sessions/admission.h"

#include "base/text.h"

namespace zelvik::sessions {

using airuntimeprotocol::ProviderInstance;
using runtime::localAIRuntimeAdmission;
using text::quote;

Result<std::vector<ProviderInstance>> Admissions::desktopProviders(Context const& context)
{
    auto instances = failsAs(errUnavailable, runtime_.registry.Instances(context.withTimeout(providerListTimeout)));
    if (!instances) {
        diagnostics_("runtime_provider_discovery result=failed error={}", loggable(instances.error()));
        return instances;
    }
    std::erase_if(*instances, [](auto const& instance) { return instance.Location != "desktop"; });
    diagnostics_("runtime_provider_discovery result=success desktop_instances={}", instances->size());
    return instances;
}

Result<localAIRuntimeAdmission> Admissions::admit(
    Context const& context, Caller const& caller, runtime::localAIRuntimeAdmissionRequest const& request)
{
    auto const clientRequest = quote(request.ClientRequestID);
    auto const logFailure = [&](std::string_view stage, std::string const& details) {
        diagnostics_("runtime_admission result=failed stage={} client_request={} {}", stage, clientRequest, details);
    };
    auto const step = [&](std::string_view stage, auto result) {
        if (!result)
            logFailure(stage, "error=" + loggable(result.error()));
        return result;
    };
    diagnostics_("runtime_admission_start client_request={} provider_instance={} feature={} surface={} model={}",
        clientRequest, quote(request.ProviderInstanceID), quote(request.Feature), quote(request.Surface),
        quote(request.Model));

    TRY(step("offline_grant", checkGrant(context, runtime_, caller, request.PermissionPosture)));
    auto const provider = TRY(step("provider_resolution",
        failsAs(errUnknownResource, runtime_.registry.Resolve(context, request.ProviderInstanceID))));
    if (!provider.instance.Health.ready()) {
        logFailure("provider_health", "health=" + quote(provider.instance.Health.State));
        return fail(errUnavailable);
    }

    auto const admitted = runtime_.ledger.Admit(caller.scope, request, provider.instance);
    if (!admitted && admitted.error().is(runtime::errLocalRuntimeAdmissionSegmentMismatch)) {
        logFailure("segment_mismatch",
            fmt::format("provider_instance={} model={}", quote(request.ProviderInstanceID), quote(request.Model)));
        return admitted;
    }
    auto admission = TRY(step("persist", failsAs(errInvalidRequest, admitted)));
    diagnostics_(
        "runtime_admission result=success client_request={} session={} segment={} provider={} provider_healed={}",
        clientRequest, quote(admission.ID), quote(admission.SegmentID), quote(provider.instance.Provider),
        admission.ProviderIdentityHealed);
    return admission;
}

Result<localAIRuntimeAdmission> Admissions::switchSegment(Context const& context, Caller const& caller,
    std::string_view sessionId, runtime::localAIRuntimeSegmentTransitionRequest const& request)
{
    auto const session = runtime_.ledger.LoadSession(caller.scope, sessionId);
    if (!session && session.error().is(runtime::errLocalRuntimeNotFound))
        return fail(errUnknownResource);
    if (!session) {
        diagnostics_("runtime_segment_transition result=failed session={} stage=load_permission error={}",
            quote(sessionId), loggable(session.error()));
        return fail(session.error());
    }
    TRY(checkGrant(context, runtime_, caller, session->admission.PermissionPosture));
    auto const provider
        = TRY(failsAs(errUnknownResource, runtime_.registry.Resolve(context, request.ProviderInstanceID)));

    auto const admission = runtime_.ledger.TransitionSegment(caller.scope, sessionId, request, provider.instance);
    if (admission) {
        diagnostics_("runtime_segment_transition result=success session={} segment={} request={}", quote(admission->ID),
            quote(admission->SegmentID), quote(request.ClientRequestID));
        return admission;
    }
    auto const& error = admission.error();
    diagnostics_("runtime_segment_transition result=failed session={} request={} error={}", quote(sessionId),
        quote(request.ClientRequestID), loggable(error));
    if (error.is(runtime::errLocalRuntimeSegmentTransitionInvalid))
        return failsAs(errInvalidRequest, admission);
    if (error.is(runtime::errLocalRuntimeSegmentTransitionConflict) || error.is(runtime::errLocalRuntimeNotFound))
        return failsAs(errConflict, admission);
    return admission;
}

} // namespace zelvik::sessions
