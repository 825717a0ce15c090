// The bodies of the requests that start or resume an autonomous build.
#pragma once

#include "base/json.h"
#include "lib/bridgeprotocol/execution.h"

namespace zelvik::runs {

struct acceptanceCriterion {
    std::string ID;
    std::string Text;

    static constexpr auto fields
        = json::fields(json::field("ID", &acceptanceCriterion::ID), json::field("Text", &acceptanceCriterion::Text));
};

// The approved text of an organisation skill, so that a build doesn't depend on later changes to it.
struct Instruction {
    std::uint64_t SkillID = 0;
    std::string Name;
    std::string Body;
    std::int64_t Version = 0;

    static constexpr auto fields
        = json::fields(json::field("SkillID", &Instruction::SkillID), json::field("Name", &Instruction::Name),
            json::field("Body", &Instruction::Body), json::field("Version", &Instruction::Version));
};

struct codeAgentBuildCaps {
    std::int64_t MaxIterations = 0;
    std::int64_t MaxWallClockSecs = 0;
    std::int64_t MaxReviewRemediations = 0;

    static constexpr auto fields = json::fields(json::field("MaxIterations", &codeAgentBuildCaps::MaxIterations),
        json::field("MaxWallClockSecs", &codeAgentBuildCaps::MaxWallClockSecs),
        json::field("MaxReviewRemediations", &codeAgentBuildCaps::MaxReviewRemediations));
};

struct codeAgentBuildRequest {
    std::string Workspace;
    std::string RepoURL; // if set, the workspace is a prepared or cloned checkout of it
    std::string Cli;     // claude, codex, cursor or opencode; empty means claude
    std::string Planner;
    std::string PlannerRequested; // set by the handler
    std::string PlannerModel;
    std::string PlannerReasoningEffort;
    std::string BaseBranch;      // empty means the workspace's current branch
    std::string ExpectedBaseSHA; // the commit that a prepared workspace must contain
    std::string Task; // what the user has asked for, which names the build; by default the first line of the spec
    std::string Spec;
    std::vector<acceptanceCriterion> Criteria;
    std::string TestCmd; // detected if empty, like BuildCmd
    std::string BuildCmd;
    codeAgentBuildCaps Caps;
    std::uint64_t ConversationID = 0; // the cloud conversation that gets the answer
    std::string LifecycleProfileTenantCode;
    std::string LifecycleProfileURL;
    std::string LifecycleProfileToken;
    std::vector<std::uint64_t> ReviewSkillIDs;
    std::optional<std::vector<Instruction>> GateSkillSnapshots; // an empty list means that no skill is approved
    std::vector<std::uint64_t> CheckSkillIDs;
    std::string RuntimeSessionID;
    std::string RuntimeSegmentID;
    std::string Posture;
    bool Resume = false; // set by the resume operation only
    std::string EngineProvider;
    std::string OpenRouterBaseURL;
    std::string OpenRouterModel;
    std::string OpenRouterSealedKey;
    std::string SubscriptionCredentialType;
    std::string SubscriptionSealedCredential;
    std::string ReasoningEffort;
    std::string ServiceTier;
    std::string NeedsInputCallbackURL;
    std::string NeedsInputToken;
    std::string TerminalResultCallbackURL;
    std::string TerminalResultToken;
    std::string Transport; // empty, or "local-sandbox"
    std::string Model;
    std::optional<bridgeprotocol::BuildExecution> Execution; // replaces the fields above that it covers

    static constexpr auto fields = json::fields(json::field("Workspace", &codeAgentBuildRequest::Workspace),
        json::field("RepoURL", &codeAgentBuildRequest::RepoURL), json::field("Cli", &codeAgentBuildRequest::Cli),
        json::field("Planner", &codeAgentBuildRequest::Planner),
        json::optional("PlannerRequested", &codeAgentBuildRequest::PlannerRequested),
        json::field("PlannerModel", &codeAgentBuildRequest::PlannerModel),
        json::field("PlannerReasoningEffort", &codeAgentBuildRequest::PlannerReasoningEffort),
        json::field("BaseBranch", &codeAgentBuildRequest::BaseBranch),
        json::optional("ExpectedBaseSHA", &codeAgentBuildRequest::ExpectedBaseSHA),
        json::optional("Task", &codeAgentBuildRequest::Task), json::field("Spec", &codeAgentBuildRequest::Spec),
        json::field("Criteria", &codeAgentBuildRequest::Criteria),
        json::field("TestCmd", &codeAgentBuildRequest::TestCmd),
        json::field("BuildCmd", &codeAgentBuildRequest::BuildCmd), json::field("Caps", &codeAgentBuildRequest::Caps),
        json::field("ConversationID", &codeAgentBuildRequest::ConversationID),
        json::optional("LifecycleProfileTenantCode", &codeAgentBuildRequest::LifecycleProfileTenantCode),
        json::optional("LifecycleProfileURL", &codeAgentBuildRequest::LifecycleProfileURL),
        json::optional("LifecycleProfileToken", &codeAgentBuildRequest::LifecycleProfileToken),
        json::optional("ReviewSkillIDs", &codeAgentBuildRequest::ReviewSkillIDs),
        json::optional("GateSkillSnapshots", &codeAgentBuildRequest::GateSkillSnapshots),
        json::optional("CheckSkillIDs", &codeAgentBuildRequest::CheckSkillIDs),
        json::optional("RuntimeSessionID", &codeAgentBuildRequest::RuntimeSessionID),
        json::optional("RuntimeSegmentID", &codeAgentBuildRequest::RuntimeSegmentID),
        json::field("Posture", &codeAgentBuildRequest::Posture), json::field("Resume", &codeAgentBuildRequest::Resume),
        json::field("EngineProvider", &codeAgentBuildRequest::EngineProvider),
        json::field("OpenRouterBaseURL", &codeAgentBuildRequest::OpenRouterBaseURL),
        json::field("OpenRouterModel", &codeAgentBuildRequest::OpenRouterModel),
        json::field("OpenRouterSealedKey", &codeAgentBuildRequest::OpenRouterSealedKey),
        json::field("SubscriptionCredentialType", &codeAgentBuildRequest::SubscriptionCredentialType),
        json::field("SubscriptionSealedCredential", &codeAgentBuildRequest::SubscriptionSealedCredential),
        json::field("ReasoningEffort", &codeAgentBuildRequest::ReasoningEffort),
        json::optional("ServiceTier", &codeAgentBuildRequest::ServiceTier),
        json::field("NeedsInputCallbackURL", &codeAgentBuildRequest::NeedsInputCallbackURL),
        json::field("NeedsInputToken", &codeAgentBuildRequest::NeedsInputToken),
        json::field("TerminalResultCallbackURL", &codeAgentBuildRequest::TerminalResultCallbackURL),
        json::field("TerminalResultToken", &codeAgentBuildRequest::TerminalResultToken),
        json::field("Transport", &codeAgentBuildRequest::Transport),
        json::field("Model", &codeAgentBuildRequest::Model),
        json::optional("Execution", &codeAgentBuildRequest::Execution));
};

struct codeAgentResumeRequest {
    std::string RunID;
    bool AutomationReview = false;
    std::string ExpectedWorkspaceFingerprint;
    std::string ContinuationContext;
    std::uint64_t ContinuationAttemptID = 0;
    std::optional<codeAgentBuildRequest> Runtime;

    static constexpr auto fields = json::fields(json::field("RunID", &codeAgentResumeRequest::RunID),
        json::field("AutomationReview", &codeAgentResumeRequest::AutomationReview),
        json::field("ExpectedWorkspaceFingerprint", &codeAgentResumeRequest::ExpectedWorkspaceFingerprint),
        json::field("ContinuationContext", &codeAgentResumeRequest::ContinuationContext),
        json::field("ContinuationAttemptID", &codeAgentResumeRequest::ContinuationAttemptID),
        json::field("Runtime", &codeAgentResumeRequest::Runtime));
};

} // namespace zelvik::runs
