// The body of POST /code-agent/interview.
#pragma once

#include "lib/airuntimeprotocol/lifecycle_delegation.h"
#include "lib/bridgeprotocol/execution.h"
#include "lib/lifecycleprompt/interview_input.h"
#include "runs/build_request.h"

namespace zelvik::lifecycle {

struct PlannedChange {
    std::string Spec;
    std::vector<runs::acceptanceCriterion> Criteria;

    static constexpr auto fields
        = json::fields(json::field("Spec", &PlannedChange::Spec), json::field("Criteria", &PlannedChange::Criteria));
};

struct codeAgentInterviewRequest {
    std::string DraftID;   // empty for a new interview
    std::string Workspace; // empty for a task without a project
    std::string Cli;       // unused
    std::string Planner;
    std::string PlannerModel;
    std::string PlannerReasoningEffort; // unused: the role's profile decides
    std::vector<lifecycleprompt::InterviewTurn> Answers;
    std::string RuntimeSessionID;
    std::string RuntimeSegmentID;
    std::uint64_t ConversationID = 0;
    std::string LifecycleProfileTenantCode;
    std::string LifecycleProfileURL;
    std::string LifecycleProfileToken;
    std::string EngineProvider;
    bool WantDesignPreview = false;
    std::optional<PlannedChange> Plan; // asks only for a preview of it
    std::string OpenRouterBaseURL;
    std::string OpenRouterModel;
    std::string OpenRouterSealedKey;
    std::string SubscriptionCredentialType;
    std::string SubscriptionSealedCredential;
    std::optional<bridgeprotocol::BuildExecution> Execution; // replaces the fields above that it covers

    // Copies the execution's planner, if there is an execution, into the other fields.
    Result<> applyExecution();

    static constexpr auto fields = json::fields(json::field("DraftID", &codeAgentInterviewRequest::DraftID),
        json::field("Workspace", &codeAgentInterviewRequest::Workspace),
        json::field("Cli", &codeAgentInterviewRequest::Cli),
        json::field("Planner", &codeAgentInterviewRequest::Planner),
        json::field("PlannerModel", &codeAgentInterviewRequest::PlannerModel),
        json::field("PlannerReasoningEffort", &codeAgentInterviewRequest::PlannerReasoningEffort),
        json::field("Answers", &codeAgentInterviewRequest::Answers),
        json::optional("RuntimeSessionID", &codeAgentInterviewRequest::RuntimeSessionID),
        json::optional("RuntimeSegmentID", &codeAgentInterviewRequest::RuntimeSegmentID),
        json::optional("ConversationID", &codeAgentInterviewRequest::ConversationID),
        json::optional("LifecycleProfileTenantCode", &codeAgentInterviewRequest::LifecycleProfileTenantCode),
        json::optional("LifecycleProfileURL", &codeAgentInterviewRequest::LifecycleProfileURL),
        json::optional("LifecycleProfileToken", &codeAgentInterviewRequest::LifecycleProfileToken),
        json::field("EngineProvider", &codeAgentInterviewRequest::EngineProvider),
        json::optional("WantDesignPreview", &codeAgentInterviewRequest::WantDesignPreview),
        json::optional("Plan", &codeAgentInterviewRequest::Plan),
        json::field("OpenRouterBaseURL", &codeAgentInterviewRequest::OpenRouterBaseURL),
        json::field("OpenRouterModel", &codeAgentInterviewRequest::OpenRouterModel),
        json::field("OpenRouterSealedKey", &codeAgentInterviewRequest::OpenRouterSealedKey),
        json::field("SubscriptionCredentialType", &codeAgentInterviewRequest::SubscriptionCredentialType),
        json::field("SubscriptionSealedCredential", &codeAgentInterviewRequest::SubscriptionSealedCredential),
        json::optional("Execution", &codeAgentInterviewRequest::Execution));
};

} // namespace zelvik::lifecycle
