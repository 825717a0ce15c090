// The body of a code-agent chat request. Runs take the same images.
#pragma once

#include "base/json.h"
#include "lib/bridgeprotocol/execution.h"

namespace zelvik::runs {

struct codeAgentChatImage {
    std::string Name;
    std::string ContentType; // image/png, image/jpeg, image/webp or image/gif
    std::string Data;        // standard base64
    bool Historical = false; // sent with an earlier turn

    static constexpr auto fields = json::fields(json::field("Name", &codeAgentChatImage::Name),
        json::field("ContentType", &codeAgentChatImage::ContentType), json::field("Data", &codeAgentChatImage::Data),
        json::optional("Historical", &codeAgentChatImage::Historical));
};

struct codeAgentChatMessage {
    std::string Role; // "assistant" or "system"; anything else is the user
    std::string Content;

    static constexpr auto fields = json::fields(
        json::field("Role", &codeAgentChatMessage::Role), json::field("Content", &codeAgentChatMessage::Content));
};

struct codeAgentChatRequest {
    std::string Cli; // "claude" or "codex"; empty means "claude"
    std::string Model;
    std::string ReasoningEffort;
    std::vector<codeAgentChatMessage> Messages; // oldest first; the last user message is the request
    std::string ConversationID;
    std::string Feature; // "site" or "design" for builder work
    std::uint64_t SiteID = 0;
    std::uint64_t DesignSystemID = 0;
    std::vector<codeAgentChatImage> Images;
    bool DisableGrounding = false;
    bool toolsDisabled = false;
    std::string Mode;
    std::string OpenRouterBaseURL;
    std::string OpenRouterModel;
    std::string OpenRouterSealedKey;
    std::optional<bridgeprotocol::BuildExecution> Execution; // replaces the fields above that it covers

    // Never part of the body.
    std::vector<std::uint64_t> VisualReferenceFileIDs;
    std::uint64_t VideoProjectID = 0;
    std::string SubscriptionCredentialType;
    std::string SubscriptionSealedCredential;

    // Whether the tool answers without tools of its own.
    bool isCompletionMode() const;

    static constexpr auto fields = json::fields(json::field("Cli", &codeAgentChatRequest::Cli),
        json::optional("Model", &codeAgentChatRequest::Model),
        json::optional("ReasoningEffort", &codeAgentChatRequest::ReasoningEffort),
        json::field("Messages", &codeAgentChatRequest::Messages),
        json::field("ConversationID", &codeAgentChatRequest::ConversationID),
        json::optional("Feature", &codeAgentChatRequest::Feature),
        json::optional("SiteID", &codeAgentChatRequest::SiteID),
        json::optional("DesignSystemID", &codeAgentChatRequest::DesignSystemID),
        json::optional("Images", &codeAgentChatRequest::Images),
        json::field("DisableGrounding", &codeAgentChatRequest::DisableGrounding),
        json::field("toolsDisabled", &codeAgentChatRequest::toolsDisabled),
        json::field("Mode", &codeAgentChatRequest::Mode),
        json::optional("OpenRouterBaseURL", &codeAgentChatRequest::OpenRouterBaseURL),
        json::optional("OpenRouterModel", &codeAgentChatRequest::OpenRouterModel),
        json::optional("OpenRouterSealedKey", &codeAgentChatRequest::OpenRouterSealedKey),
        json::optional("Execution", &codeAgentChatRequest::Execution));
};

} // namespace zelvik::runs
