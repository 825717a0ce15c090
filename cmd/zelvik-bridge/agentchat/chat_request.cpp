/*
 * Prepares a chat request for a tool and decides whether its session can be resumed. One step
 * copies a selected execution into the request's older fields, another normalizes the fields and
 * checks them against what the tools accept. Both change the request in place and report the first
 * problem they find. The session key is built from the fields as they stand, so it should be taken
 * after they have their final form.
 */
#include "agentchat/chat_request.h"

#include "agentcli/command_lines.h"
#include "base/text.h"
#include "opencode/engine_backend.h"
#include "runs/execution_selection.h"
#include "toolcontext/conversation_id.h"

#include <algorithm>

namespace zelvik::agentchat {
namespace {

constexpr std::size_t maxImages = 10;

}

Result<> applyChatExecution(runs::codeAgentChatRequest& request)
{
    if (!request.Execution)
        return {};
    // This and the following checks come before the first assignment, which is what keeps a
    // refused request unchanged.
    TRY(bridgeprotocol::ValidateExecution(*request.Execution));
    if (!text::isBlank(request.Execution->Planner.AdapterID))
        return fail("chat execution does not accept a planner target");
    auto const& target = request.Execution->Agent;
    if (!text::isOneOf(target.AdapterID, { "claude-code", "codex-cli" }))
        return fail("chat execution adapter is not supported");

    request.Cli = bridgeprotocol::AdapterCLI(target.AdapterID);
    request.Model = text::trim(target.ModelID);
    request.ReasoningEffort = text::trim(target.ReasoningEffort);
    // Without a credential the tool, model and effort are still taken over, while the credential
    // fields stay as they were.
    if (!target.Credential)
        return {};
    std::string const sealed(text::trim(target.Credential->SealedPayload));
    // The credential goes either into the OpenRouter fields or into the subscription fields,
    // depending on the backend.
    if (target.BackendID == "openrouter") {
        request.OpenRouterBaseURL = runs::executionEndpoint(target);
        request.OpenRouterModel = request.Model;
        request.OpenRouterSealedKey = sealed;
    } else {
        request.SubscriptionCredentialType
            = bridgeprotocol::CredentialLegacyType(text::trim(target.Credential->Format));
        request.SubscriptionSealedCredential = sealed;
    }
    return {};
}

Result<> checkChatRequest(runs::codeAgentChatRequest& request)
{
    // The tool's name comes first, because the model is normalized for that tool and the checks
    // below compare against the normalized name.
    request.Cli = agentcli::normalizeCLI(request.Cli);
    request.Model = agentcli::normalizeSubscriptionCLIModel(request.Cli, request.Model);
    request.ReasoningEffort = opencode::normalizeReasoningEffort(request.ReasoningEffort);
    // An effort of "off" becomes the empty string, so both spellings also give the same session
    // key.
    if (request.ReasoningEffort == "off")
        request.ReasoningEffort.clear();

    if (!text::isOneOf(request.Cli, { "claude", "codex" }))
        return fail("unsupported cli: {} (expected claude or codex)", request.Cli);
    if (!request.Images.empty() && request.Cli != "codex")
        return fail("direct image input is supported for Codex CLI chat only");
    if (request.Images.size() > maxImages)
        return fail("too many images: maximum {}", maxImages);
    if (!hasUserMessage(request.Messages))
        return fail("at least one user message is required");
    return {};
}

bool hasUserMessage(std::vector<runs::codeAgentChatMessage> const& messages)
{
    return std::ranges::any_of(messages, [](auto const& message) {
        return text::equalsIgnoringCase(text::trim(message.Role), "user") && !text::isBlank(message.Content);
    });
}

// Adds up the lengths of the encoded texts without decoding them. Base64 takes 4 characters for 3
// bytes, so the images themselves are about a quarter smaller.
std::size_t encodedBytes(std::vector<runs::codeAgentChatImage> const& images)
{
    std::size_t bytes = 0;
    for (auto const& image : images)
        bytes += image.Data.size();
    return bytes;
}

// A change of feature, tool, model or effort gives another key, so such a turn doesn't pick up a
// session that was started with different settings.
std::string cliChatSessionKey(std::string_view conversationID, runs::codeAgentChatRequest const& request)
{
    if (request.isCompletionMode() || !toolcontext::isCloudConversationID(conversationID))
        return {};
    return text::join(
        { std::string(conversationID), request.Feature, request.Cli, request.Model, request.ReasoningEffort },
        std::string_view("\0", 1));
}

} // namespace zelvik::agentchat
