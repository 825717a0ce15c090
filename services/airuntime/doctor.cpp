#include "services/airuntime/doctor.h"

#include "base/number.h"
#include "base/text.h"
#include "base/time_text.h"

#include <algorithm>
#include <set>

namespace zelvik::airuntime {

namespace {

constexpr std::size_t maxSummaryBytes = 500;
constexpr std::size_t maxLabelBytes = 120;

std::initializer_list<std::string_view> const doctorModes = { "baseline", "incident", "deep" };
std::initializer_list<std::string_view> const doctorEvidenceKeys = { "bridge.reachable", "capability.available",
    "check.duration_ms", "failure.code", "mcp.registered", "provider.configured", "provider.status", "runner.available",
    "runner.version", "shell.version", "transport.reachable" };

std::string normalizedMember(
    std::string_view value, std::initializer_list<std::string_view> allowed, std::string_view fallback)
{
    auto const normalized = text::toLower(text::trim(value));
    return text::isOneOf(normalized, allowed) ? normalized : std::string(fallback);
}

bool doctorSafeCode(std::string_view code)
{
    return !code.empty() && code.size() <= 200 && text::isAlphanumericOr(code, "_.:+-");
}

bool unsafeDiagnosticText(std::string_view sentence)
{
    constexpr std::string_view markers[] = { "\r", "\n", "://", "\\users\\", "/home/", "credential=", "token=" };
    auto const lower = text::toLowerUnicode(sentence);
    return std::ranges::any_of(markers, [&](auto marker) { return lower.contains(marker); });
}

bool isSafeSentence(std::string_view sentence, std::size_t maxBytes = maxSummaryBytes)
{
    return sentence.size() <= maxBytes && !unsafeDiagnosticText(sentence);
}

bool isInteger(std::string_view value)
{
    if (value.starts_with('+') && !value.starts_with("+-"))
        value.remove_prefix(1);
    return text::toNumber<std::int64_t>(value).has_value();
}

Result<> validateEvidence(AIRuntimeDoctorEvidence const& evidence)
{
    auto const& [key, kind, value] = evidence;
    auto const require = [](bool valid, std::string_view what) -> Result<> {
        if (!valid)
            return fail("{} evidence is invalid", what);
        return {};
    };
    if (!text::isOneOf(key, doctorEvidenceKeys))
        return fail("evidence key {} is not allowlisted", text::quote(key));
    if (kind == "boolean")
        return require(value == "true" || value == "false", "boolean");
    if (kind == "integer" || kind == "duration_ms")
        return require(isInteger(value), "numeric");
    if (kind == "code" || kind == "version")
        return require(doctorSafeCode(value), "coded");
    if (kind == "timestamp")
        return require(parseRfc3339(value).has_value(), "timestamp");
    return fail("evidence kind is invalid");
}

Result<> validateRepair(AIRuntimeDoctorRepair const& repair)
{
    if (!doctorSafeCode(repair.Key) || !text::isOneOf(repair.Kind, { "guidance", "safe_local", "explicit_external" })
        || text::isBlank(repair.SafeLabel) || !isSafeSentence(repair.SafeLabel, maxLabelBytes))
        return fail("repair descriptor is invalid");
    if (repair.Kind == "safe_local" && (!repair.Reversible || repair.MayAffectActiveSessions))
        return fail("safe local repair must be reversible and session-safe");
    if (repair.Kind == "explicit_external" && !repair.RequiresConfirmation)
        return fail("external repair requires confirmation");
    return {};
}

bool isWellFormed(AIRuntimeDoctorCheck const& check)
{
    bool const hasTime = check.CheckedAt != Time {};
    return !check.Key.empty() && hasTime && text::isOneOf(check.Scope, { "cloud", "bridge", "device", "shell", "mcp" })
        && text::isOneOf(check.Status, { "pass", "warn", "fail", "skipped" }) && doctorSafeCode(check.SafeCode)
        && isSafeSentence(check.SafeSummary);
}

struct Verdict {
    char const* status;
    char const* summary;
    char const* nextAction;
};

Verdict verdictOf(std::vector<AIRuntimeDoctorCheck> const& checks)
{
    if (std::ranges::count(checks, "fail", &AIRuntimeDoctorCheck::Status) > 0)
        return { "blocked", "This AI workflow is not ready yet.",
            "Follow the first suggested setup action, then check again." };
    if (std::ranges::count(checks, "warn", &AIRuntimeDoctorCheck::Status) > 0)
        return { "attention", "Your AI setup works, but one check needs attention.",
            "Review the highlighted check before retrying." };
    return { "ready", "Your AI setup is ready for this workflow.", "No changes are needed." };
}

} // namespace

DoctorRequest NormalizeDoctorRequest(DoctorRequest const& request)
{
    return {
        .Mode = normalizedMember(request.Mode, doctorModes, "baseline"),
        .Feature = normalizedMember(request.Feature,
            { "general", "prototype", "document", "workflow", "reporting", "connector", "embeddings", "site", "design",
                "video", "meeting-minutes", "meeting-extract", "assistant-priority", "speaker-naming" },
            "general"),
        .Surface = normalizedMember(request.Surface, { "web", "desktop", "mobile" }, "web"),
        .Provider = normalizedMember(
            request.Provider, { "openai", "anthropic", "openrouter", "voyage", "cursor", "opencode", "local" }, ""),
        .Adapter = normalizedMember(request.Adapter, { "claude", "codex", "opencode", "cursor", "local" }, ""),
        .Transport = normalizedMember(request.Transport,
            { "cloud-direct", "cloud-agent", "code-agent-container", "local-cli", "local-model", "paired-desktop" },
            ""),
        .Location = normalizedMember(request.Location, { "cloud", "desktop", "paired-desktop" }, ""),
        .FailureCode = SafeDoctorCode(request.FailureCode, "incident.reported"),
        .SetupRequirement
        = normalizedMember(request.SetupRequirement, { "general", "hosted-tools", "vision-api-key" }, "general"),
    };
}

std::string SafeDoctorCode(std::string_view value, std::string_view fallback)
{
    value = text::trim(value);
    return std::string(doctorSafeCode(value) ? value : fallback);
}

AIRuntimeDoctorReport FinalizeDoctorReport(
    std::string mode, std::vector<AIRuntimeDoctorCheck> checks, bool localOnly, Time now)
{
    auto const verdict = verdictOf(checks);
    return {
        .SchemaVersion = "1",
        .Mode = std::move(mode),
        .Status = verdict.status,
        .SafeSummary = verdict.summary,
        .NextAction = verdict.nextAction,
        .GeneratedAt = now,
        .Checks = std::move(checks),
        .LocalOnly = localOnly,
    };
}

Result<> ValidateAIRuntimeDoctorReport(AIRuntimeDoctorReport const& report)
{
    if (report.SchemaVersion != "1")
        return fail("AI runtime Doctor report schema version is unsupported");
    if (!text::isOneOf(report.Mode, doctorModes) || !text::isOneOf(report.Status, { "ready", "attention", "blocked" }))
        return fail("AI runtime Doctor report mode or status is invalid");
    if (report.GeneratedAt == Time {} || !isSafeSentence(report.SafeSummary) || !isSafeSentence(report.NextAction))
        return fail("AI runtime Doctor report summary is unsafe");

    std::set<std::string_view> keys;
    for (auto const& check : report.Checks) {
        auto const name = "AI runtime Doctor check " + text::quote(check.Key);
        if (!isWellFormed(check) || !keys.insert(check.Key).second)
            return fail("{} is invalid", name);
        for (auto const& evidence : check.Evidence)
            TRY(within(name, validateEvidence(evidence)));
        if (check.Repair)
            TRY(within(name, validateRepair(*check.Repair)));
    }
    return {};
}

} // namespace zelvik::airuntime
