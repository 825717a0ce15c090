// The record of a code-agent run: saved beside its folder, and listed by /code-agent/runs.
#pragma once

#include "runs/build_report.h"
#include "runs/build_request.h"

namespace zelvik::runs {

namespace RunState {
inline constexpr char running[] = "running";
inline constexpr char done[] = "done";
inline constexpr char stopped[] = "stopped";
inline constexpr char error[] = "error";
}

namespace RunLocation {
inline constexpr char checkout[] = "checkout"; // the user's own checkout
inline constexpr char worktree[] = "worktree"; // one worktree for each conversation
}

struct RunRecord {
    std::uint64_t LocalLoopTenantID = 0; // of the cloud automation that leased the run, like the next two
    std::uint64_t LocalLoopRunID = 0;
    std::string LocalLoopPhase;
    std::uint64_t ContinuationAttemptID = 0;
    std::string ID;        // "run-<number>"; never changes
    std::string Workspace; // the source checkout; never changes
    std::string Task;
    std::string Cli; // claude, codex, cursor or opencode
    std::string BaseBranch;
    std::string Branch; // follows the coding tool if it switches to another one
    std::string State;  // one of RunState
    std::string Error;
    std::string ErrorCode; // a FailureCode, if the failing tool or model has named such a cause
    std::string DiffStat;
    std::vector<std::string> Files;
    bool Uncommitted = false; // the folder holds changes that could not be committed
    json::LocalTime StartedAt;
    json::LocalTime FinishedAt;
    std::string Mode;        // ask, simple, edit or autonomous; empty until the edit work begins
    std::string WorktreeDir; // where the coding tool works; empty for ask runs
    std::string Location;    // one of RunLocation, or empty for a worktree of its own; never changes
    std::string Transport;   // empty, or "local-sandbox"
    std::uint64_t ConversationID = 0;
    std::string RuntimeSessionID;
    std::string RuntimeSegmentID;
    std::string Spec; // this and the next seven: autonomous builds only
    std::vector<acceptanceCriterion> Criteria;
    std::string Planner;
    std::string PlannerModel;
    std::string PlannerReasoningEffort;
    std::string BuildCmd;
    std::string TestCmd;
    std::optional<buildReport> Report;
    std::vector<lifecycleStageEvidence> LifecycleEvidence;
    std::string Posture;
    std::string Model;               // of the OpenCode engine
    std::string CLIModel;            // of the coding tool
    bool SubscriptionNeeded = false; // a resumed run needs the credential again, like the next two
    bool BackendCredentialNeeded = false;
    bool PlannerBackendCredentialNeeded = false;
    std::uint64_t RemoteSessionID = 0;

    // Where the run's files are: the working folder, or the source checkout if there is none.
    std::string const& runDir() const { return WorktreeDir.empty() ? Workspace : WorktreeDir; }
    bool running() const { return State == RunState::running; }

    // The part of the tool's prompt that the user has written. What a build's tool gets comes from a plan.
    std::string typedTask() const { return Mode == "autonomous" ? "" : Task; }

    static constexpr auto fields = json::fields(json::optional("localLoopTenantID", &RunRecord::LocalLoopTenantID),
        json::optional("localLoopRunID", &RunRecord::LocalLoopRunID),
        json::optional("localLoopPhase", &RunRecord::LocalLoopPhase),
        json::optional("continuationAttemptID", &RunRecord::ContinuationAttemptID), json::field("id", &RunRecord::ID),
        json::field("workspace", &RunRecord::Workspace), json::field("task", &RunRecord::Task),
        json::field("cli", &RunRecord::Cli), json::field("baseBranch", &RunRecord::BaseBranch),
        json::field("branch", &RunRecord::Branch), json::field("state", &RunRecord::State),
        json::optional("error", &RunRecord::Error), json::optional("errorCode", &RunRecord::ErrorCode),
        json::optional("diffStat", &RunRecord::DiffStat), json::optional("files", &RunRecord::Files),
        json::optional("uncommitted", &RunRecord::Uncommitted), json::field("startedAt", &RunRecord::StartedAt),
        json::field("finishedAt", &RunRecord::FinishedAt), json::optional("mode", &RunRecord::Mode),
        json::optional("worktreeDir", &RunRecord::WorktreeDir), json::optional("location", &RunRecord::Location),
        json::optional("transport", &RunRecord::Transport),
        json::optional("conversationId", &RunRecord::ConversationID),
        json::optional("runtimeSessionId", &RunRecord::RuntimeSessionID),
        json::optional("runtimeSegmentId", &RunRecord::RuntimeSegmentID), json::optional("spec", &RunRecord::Spec),
        json::optional("criteria", &RunRecord::Criteria), json::optional("planner", &RunRecord::Planner),
        json::optional("plannerModel", &RunRecord::PlannerModel),
        json::optional("plannerReasoningEffort", &RunRecord::PlannerReasoningEffort),
        json::optional("buildCmd", &RunRecord::BuildCmd), json::optional("testCmd", &RunRecord::TestCmd),
        json::optional("report", &RunRecord::Report),
        json::optional("lifecycleEvidence", &RunRecord::LifecycleEvidence),
        json::optional("posture", &RunRecord::Posture), json::optional("model", &RunRecord::Model),
        json::optional("cliModel", &RunRecord::CLIModel),
        json::optional("subscriptionNeeded", &RunRecord::SubscriptionNeeded),
        json::optional("backendCredentialNeeded", &RunRecord::BackendCredentialNeeded),
        json::optional("plannerBackendCredentialNeeded", &RunRecord::PlannerBackendCredentialNeeded),
        json::optional("remoteSessionId", &RunRecord::RemoteSessionID));
};

} // namespace zelvik::runs
