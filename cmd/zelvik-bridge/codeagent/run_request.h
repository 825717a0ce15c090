// The body of POST /code-agent/run.
#pragma once

#include "runs/chat_request.h"

namespace zelvik::codeagent {

struct codeAgentRunRequest {
    std::string Workspace; // the source checkout
    std::string Task;
    std::string Context;    // what the tool is told before the task, such as the conversation that led to it
    std::string Cli;        // claude, codex, cursor or opencode; empty means claude
    std::string BaseBranch; // empty means the checkout's current branch
    std::string Branch;     // empty means a new one
    std::string Mode;       // "ask" for a run that only reads
    std::string Location;   // "checkout", "worktree", or empty for a worktree of its own
    std::string Posture;
    std::uint64_t ConversationID = 0;
    std::string RuntimeSessionID;
    std::string RuntimeSegmentID;
    std::vector<runs::codeAgentChatImage> Images;
    std::string EngineProvider;
    std::string OpenRouterBaseURL;
    std::string OpenRouterModel;
    std::string OpenRouterSealedKey;
    std::string Transport; // empty, or "local-sandbox"
    std::string Model;
    std::string ReasoningEffort;
    std::string ServiceTier;
    std::optional<bridgeprotocol::BuildExecution> Execution; // replaces the fields above that it covers
    std::string SubscriptionCredentialType;
    std::string SubscriptionSealedCredential;

    // Copies the execution, if there is one, into the other fields.
    Result<> applyExecution();

    static constexpr auto fields = json::fields(json::field("Workspace", &codeAgentRunRequest::Workspace),
        json::field("Task", &codeAgentRunRequest::Task), json::optional("Context", &codeAgentRunRequest::Context),
        json::field("Cli", &codeAgentRunRequest::Cli), json::field("BaseBranch", &codeAgentRunRequest::BaseBranch),
        json::field("Branch", &codeAgentRunRequest::Branch), json::field("Mode", &codeAgentRunRequest::Mode),
        json::optional("Location", &codeAgentRunRequest::Location),
        json::optional("Posture", &codeAgentRunRequest::Posture),
        json::field("ConversationID", &codeAgentRunRequest::ConversationID),
        json::optional("RuntimeSessionID", &codeAgentRunRequest::RuntimeSessionID),
        json::optional("RuntimeSegmentID", &codeAgentRunRequest::RuntimeSegmentID),
        json::optional("Images", &codeAgentRunRequest::Images),
        json::field("EngineProvider", &codeAgentRunRequest::EngineProvider),
        json::field("OpenRouterBaseURL", &codeAgentRunRequest::OpenRouterBaseURL),
        json::field("OpenRouterModel", &codeAgentRunRequest::OpenRouterModel),
        json::field("OpenRouterSealedKey", &codeAgentRunRequest::OpenRouterSealedKey),
        json::field("Transport", &codeAgentRunRequest::Transport), json::field("Model", &codeAgentRunRequest::Model),
        json::optional("ReasoningEffort", &codeAgentRunRequest::ReasoningEffort),
        json::optional("ServiceTier", &codeAgentRunRequest::ServiceTier),
        json::optional("Execution", &codeAgentRunRequest::Execution),
        json::optional("SubscriptionCredentialType", &codeAgentRunRequest::SubscriptionCredentialType),
        json::optional("SubscriptionSealedCredential", &codeAgentRunRequest::SubscriptionSealedCredential));
};

} // namespace zelvik::codeagent
