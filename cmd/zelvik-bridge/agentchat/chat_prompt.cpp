/*
 * Builds the text that a tool gets for a turn. A fresh tool gets the identity, wiki context found
 * for the latest user text, the labelled conversation and a closing instruction, along with sizes
 * and a hash for the log. A resumed session gets the latest user message, wrapped in builder
 * instructions if the request works on a site or design system.
 */
#include "agentchat/chat_prompt.h"

#include "base/crypto.h"
#include "base/text.h"
#include "toolcontext/instructions.h"
#include "toolcontext/tool_context.h"

#include <ranges>

namespace zelvik::agentchat {
namespace {

constexpr char resumeInstruction[]
    = "Continue with the existing Zelvik context from this session. Reuse the known site and page, follow the bounded "
      "tool sequence below, and stop after one verification.";

// Returns an empty text if there is no question to search with or the search finds nothing, so the
// caller can leave out the whole section, heading included.
std::string renderCLIChatGrounding(Context const& context, chat::Grounding const& grounding, std::string_view userText)
{
    if (text::isBlank(userText))
        return {};
    auto const wikiContext = grounding.buildGroundingFloor(context, userText, false).text;
    if (wikiContext.empty())
        return {};
    return fmt::format("Relevant wiki context retrieved from Zelvik before this CLI turn:\n\n{}\n\nFor "
                       "recent/latest/last document questions, use the first item in the most-recently updated "
                       "documents list unless the user asks for a different scope.",
        wikiContext);
}

// Searches from the end and returns a view into the given messages, which must outlive it. Entries
// with other roles are skipped, even if they are newer.
std::string_view latestCLIChatUserMessage(std::vector<runs::codeAgentChatMessage> const& messages)
{
    for (auto const& message : messages | std::views::reverse) {
        if (text::equalsIgnoringCase(text::trim(message.Role), "user"))
            return message.Content;
    }
    return {};
}

} // namespace

RenderedPrompt renderCLIChatPromptWithDiagnostics(Context const& context, chat::Grounding const& grounding,
    std::vector<runs::codeAgentChatMessage> const& messages, bool disableGrounding)
{
    cliChatPromptDiagnostics sizes { .MessageCount = messages.size() };
    std::string transcript;
    std::string_view latestUserText;
    for (auto const& message : messages) {
        // Blank messages leave no label in the transcript. They count in MessageCount but not in
        // IncludedMessages.
        auto const content = text::trim(message.Content);
        if (content.empty())
            continue;
        ++sizes.IncludedMessages;
        auto const role = text::toLower(text::trim(message.Role));
        if (role == "system") {
            sizes.SystemBytes += content.size();
            transcript += fmt::format("Context: {}\n\n", content);
        } else if (role == "assistant") {
            sizes.AssistantBytes += content.size();
            transcript += fmt::format("Assistant: {}\n\n", content);
        } else {
            // Roles other than system and assistant end up here, so a "tool" message is labelled
            // as the user's and can become the text that the wiki is searched with.
            sizes.UserBytes += content.size();
            transcript += fmt::format("User: {}\n\n", content);
            latestUserText = content;
        }
    }

    auto const identity = grounding.resolveLocalChatBase();
    auto prompt = identity + "\n\n";
    // Without a transcript there is no question either, so both the wiki context and the
    // conversation heading are left out.
    if (!transcript.empty()) {
        auto const wiki = disableGrounding ? std::string() : renderCLIChatGrounding(context, grounding, latestUserText);
        if (!wiki.empty())
            prompt.append(wiki).append("\n\n");
        prompt.append("Conversation so far:\n\n").append(transcript);
        // Counts the wiki text without the blank line after it, so the prompt grows by two bytes
        // more than this.
        sizes.GroundingBytes = wiki.size();
    }
    prompt += "Respond to the most recent user message above.\n";

    sizes.IdentityBytes = identity.size();
    sizes.TranscriptBytes = transcript.size();
    // The size and the hash describe the finished text, so they are taken after the last append
    // and before the prompt is moved out.
    sizes.PromptBytes = prompt.size();
    sizes.PromptSHA256 = crypto::sha256Hex(prompt);
    return { std::move(prompt), std::move(sizes) };
}

std::string cliChatResumePrompt(runs::codeAgentChatRequest const& request)
{
    auto const message = text::trim(latestCLIChatUserMessage(request.Messages));
    if (!isBuilderWork(request))
        return std::string(message);
    // The session already has the conversation, but the builder instruction for the feature is
    // sent again with each such message.
    return fmt::format("{}\n\n{}\n\nUser request:\n{}", resumeInstruction,
        toolcontext::localBuilderInstruction(request.Feature), message);
}

bool isBuilderWork(runs::codeAgentChatRequest const& request)
{
    return toolcontext::localBuilderContextValid(request.Feature, request.SiteID, request.DesignSystemID);
}

} // namespace zelvik::agentchat
