// The doctor's report: whether the AI setup can run a workflow, and what to do if not. A report holds only fixed
// sentences, safe codes and typed evidence, never text from a provider, a path or an error message.
#pragma once

#include "base/json.h"

namespace zelvik::airuntime {

struct DoctorRequest {
    std::string Mode;
    std::string Feature;
    std::string Surface;
    std::string Provider;
    std::string Adapter;
    std::string Transport;
    std::string Location;
    std::string FailureCode;
    std::string SetupRequirement;
};

struct AIRuntimeDoctorEvidence {
    std::string Key;
    std::string Kind; // "boolean", "integer", "code", "version", "duration_ms" or "timestamp"
    std::string Value;

    static constexpr auto fields = json::fields(json::field("Key", &AIRuntimeDoctorEvidence::Key),
        json::field("Kind", &AIRuntimeDoctorEvidence::Kind), json::field("Value", &AIRuntimeDoctorEvidence::Value));
};

struct AIRuntimeDoctorRepair {
    std::string Key;
    std::string Kind; // "guidance", "safe_local" or "explicit_external"
    std::string SafeLabel;
    bool RequiresConfirmation = false;
    bool Reversible = false;
    bool MayAffectActiveSessions = false;

    static constexpr auto fields = json::fields(json::field("Key", &AIRuntimeDoctorRepair::Key),
        json::field("Kind", &AIRuntimeDoctorRepair::Kind), json::field("SafeLabel", &AIRuntimeDoctorRepair::SafeLabel),
        json::field("RequiresConfirmation", &AIRuntimeDoctorRepair::RequiresConfirmation),
        json::field("Reversible", &AIRuntimeDoctorRepair::Reversible),
        json::field("MayAffectActiveSessions", &AIRuntimeDoctorRepair::MayAffectActiveSessions));
};

struct AIRuntimeDoctorCheck {
    std::string Key;
    std::string Scope;  // "cloud", "bridge", "device", "shell" or "mcp"
    std::string Status; // "pass", "warn", "fail" or "skipped"
    std::string SafeCode;
    std::string SafeSummary;
    Time CheckedAt;
    std::vector<AIRuntimeDoctorEvidence> Evidence;
    std::optional<AIRuntimeDoctorRepair> Repair;

    static constexpr auto fields = json::fields(json::field("Key", &AIRuntimeDoctorCheck::Key),
        json::field("Scope", &AIRuntimeDoctorCheck::Scope), json::field("Status", &AIRuntimeDoctorCheck::Status),
        json::field("SafeCode", &AIRuntimeDoctorCheck::SafeCode),
        json::field("SafeSummary", &AIRuntimeDoctorCheck::SafeSummary),
        json::field("CheckedAt", &AIRuntimeDoctorCheck::CheckedAt),
        json::optional("Evidence", &AIRuntimeDoctorCheck::Evidence),
        json::optional("Repair", &AIRuntimeDoctorCheck::Repair));
};

struct AIRuntimeDoctorReport {
    std::string SchemaVersion;
    std::string Mode;   // "baseline", "incident" or "deep"
    std::string Status; // "ready", "attention" or "blocked"
    std::string SafeSummary;
    std::string NextAction;
    Time GeneratedAt;
    std::vector<AIRuntimeDoctorCheck> Checks;
    bool LocalOnly = false;

    static constexpr auto fields = json::fields(json::field("SchemaVersion", &AIRuntimeDoctorReport::SchemaVersion),
        json::field("Mode", &AIRuntimeDoctorReport::Mode), json::field("Status", &AIRuntimeDoctorReport::Status),
        json::field("SafeSummary", &AIRuntimeDoctorReport::SafeSummary),
        json::optional("NextAction", &AIRuntimeDoctorReport::NextAction),
        json::field("GeneratedAt", &AIRuntimeDoctorReport::GeneratedAt),
        json::field("Checks", &AIRuntimeDoctorReport::Checks),
        json::field("LocalOnly", &AIRuntimeDoctorReport::LocalOnly));
};

// Every field becomes one of its allowed values, or its default.
DoctorRequest NormalizeDoctorRequest(DoctorRequest const&);

// The trimmed value when it is 1 to 200 letters, digits and "_.:+-", else the fallback.
std::string SafeDoctorCode(std::string_view value, std::string_view fallback);

// The report with the status and the advice that its worst check calls for.
AIRuntimeDoctorReport FinalizeDoctorReport(
    std::string mode, std::vector<AIRuntimeDoctorCheck>, bool localOnly, Time now);

// Whether the report is well formed and safe to show.
Result<> ValidateAIRuntimeDoctorReport(AIRuntimeDoctorReport const&);

} // namespace zelvik::airuntime
