/*
 * Turns one listing of provider instances into the checks of a doctor report. localDoctorChecks
 * first removes the instances that the request didn't ask about, then hands the same filtered list
 * to a function for each check. Those functions fill in the evidence, then the outcome, and add a
 * repair where the outcome is a failure. When the listing itself failed, one discovery check takes
 * the place of those about providers.
 */
#include "sessions/doctor_checks.h"

#include "base/text.h"
#include "services/airuntime/tool_versions.h"

#include <algorithm>

namespace zelvik::sessions {

using namespace airuntime;
using airuntimeprotocol::ProviderInstance;
using Instances = std::vector<ProviderInstance>;

namespace {

AIRuntimeDoctorEvidence booleanEvidence(std::string key, bool value)
{
    return { std::move(key), "boolean", value ? "true" : "false" };
}

AIRuntimeDoctorRepair guidance(std::string key, std::string label)
{
    return { .Key = std::move(key), .Kind = "guidance", .SafeLabel = std::move(label), .Reversible = true };
}

void setOutcome(AIRuntimeDoctorCheck& check, std::string status, std::string code, std::string summary)
{
    check.Status = std::move(status);
    check.SafeCode = std::move(code);
    check.SafeSummary = std::move(summary);
}

// An adapter in the request decides alone, and the provider is then ignored: adapter=local with
// provider=anthropic still finds the instance whose adapter is llama. Only the instance's side of
// the provider comparison is lowercased here, so the request has to be normalised before.
bool doctorProviderMatches(std::string_view provider, std::string_view adapter, ProviderInstance const& instance)
{
    if (!adapter.empty())
        return text::equalsIgnoringCase(text::trim(instance.AdapterID), adapter == "local" ? "llama" : adapter);
    auto const kind = text::toLower(text::trim(instance.Provider));
    // An instance may name its provider after the tool, so a request for openai also accepts
    // codex, and one for anthropic accepts claude. An empty provider accepts every instance.
    return provider.empty() || kind == provider || (provider == "openai" && kind == "codex")
        || (provider == "anthropic" && kind == "claude");
}

// Passes without a test, because a reply that carries this check has itself come from the bridge.
AIRuntimeDoctorCheck reachableCheck()
{
    AIRuntimeDoctorCheck check { .Key = "bridge.reachable", .Scope = "bridge" };
    check.Evidence = { booleanEvidence("bridge.reachable", true) };
    setOutcome(check, "pass", "bridge.ready", "Zelvik can reach its local AI bridge.");
    return check;
}

AIRuntimeDoctorCheck discoveryFailedCheck()
{
    AIRuntimeDoctorCheck check { .Key = "bridge.provider", .Scope = "bridge" };
    check.Evidence = { booleanEvidence("runner.available", false) };
    setOutcome(check, "fail", "provider.discovery_failed", "Desktop provider checks could not be completed.");
    check.Repair = guidance("review-desktop-ai", "Review desktop AI setup");
    return check;
}

// An empty list isn't ready either. The first evidence tells the two failures apart: false when no
// instance matched, true when some did but none is ready.
AIRuntimeDoctorCheck localProviderDoctorCheck(Instances const& matching)
{
    bool const ready = std::ranges::any_of(matching, [](auto const& instance) { return instance.Health.ready(); });
    AIRuntimeDoctorCheck check { .Key = "bridge.provider", .Scope = "bridge" };
    check.Evidence = { booleanEvidence("provider.configured", !matching.empty()),
        { "provider.status", "code", ready ? "ready" : "unavailable" } };
    if (ready) {
        setOutcome(check, "pass", "provider.ready", "The selected desktop AI provider is ready.");
    } else {
        setOutcome(check, "fail", "provider.not_ready", "The selected desktop AI provider needs setup or sign-in.");
        check.Repair = guidance("open-guided-setup", "Open guided AI setup");
    }
    return check;
}

AIRuntimeDoctorCheck localMCPDoctorCheck(Instances const& matching)
{
    // One instance must be both ready and able to use tools. A ready one without tools beside an
    // unready one with them still fails.
    bool const available = std::ranges::any_of(
        matching, [](auto const& instance) { return instance.Health.ready() && instance.Capabilities.Tools; });
    AIRuntimeDoctorCheck check { .Key = "mcp.runtime-tools", .Scope = "mcp" };
    check.Evidence = { booleanEvidence("mcp.registered", available) };
    if (available) {
        setOutcome(check, "pass", "mcp.available", "Zelvik tools are available to this desktop workflow.");
    } else {
        setOutcome(check, "fail", "mcp.unavailable", "This desktop workflow cannot currently use Zelvik tools.");
        check.Repair = guidance("review-mcp-setup", "Review AI client setup");
    }
    return check;
}

AIRuntimeDoctorCheck localVersionDoctorCheck(Instances const& matching)
{
    auto const first
        = std::ranges::find_if(matching, [](auto const& instance) { return !text::isBlank(instance.Health.Version); });
    // SafeDoctorCode replaces text that is unfit for a report, such as "built in /home/me", with
    // "unknown". A search that found nothing gives the same word, so first is dereferenced below
    // only when it points at an instance.
    auto const version = first == matching.end() ? "unknown" : SafeDoctorCode(first->Health.Version, "unknown");
    AIRuntimeDoctorCheck check { .Key = "bridge.provider-version", .Scope = "shell" };
    check.Evidence = { { "runner.version", "version", version } };
    if (version == "unknown") {
        setOutcome(check, "warn", "version.unknown", "The desktop provider version could not be confirmed.");
    } else if (managedBeyondTestedMaximum(first->Health)) {
        setOutcome(check, "warn", "version.beyond_tested",
            "The installed provider CLI is newer than the version Zelvik has tested. It still runs, but a CLI change "
            "may explain unexpected failures.");
    } else {
        setOutcome(check, "pass", "version.recorded", "Desktop provider compatibility information is available.");
    }
    return check;
}

} // namespace

std::vector<AIRuntimeDoctorCheck> localDoctorChecks(DoctorRequest const& request, Result<Instances> instances, Time now)
{
    std::vector checks { reachableCheck() };
    if (instances) {
        std::erase_if(*instances,
            [&](auto const& instance) { return !doctorProviderMatches(request.Provider, request.Adapter, instance); });
        checks.push_back(localProviderDoctorCheck(*instances));
        if (request.SetupRequirement == "hosted-tools")
            checks.push_back(localMCPDoctorCheck(*instances));
        if (request.Mode == "deep")
            checks.push_back(localVersionDoctorCheck(*instances));
    } else {
        checks.push_back(discoveryFailedCheck());
    }
    // The checks share the time that the caller passed, whatever the moment at which each was
    // made.
    for (auto& check : checks)
        check.CheckedAt = now;
    return checks;
}

} // namespace zelvik::sessions
