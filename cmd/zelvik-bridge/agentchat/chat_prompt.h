// The prompt of a chat turn: the whole conversation as one text, for a tool that starts afresh, or only the new message
// for one that continues its session.
#pragma once

#include "chat/grounding.h"
#include "runs/chat_request.h"

namespace zelvik::agentchat {

struct cliChatPromptDiagnostics {
    std::size_t MessageCount = 0;
    std::size_t IncludedMessages = 0; // those that are not blank
    // In bytes. The first three leave out the role labels, which TranscriptBytes includes.
    std::size_t UserBytes = 0;
    std::size_t AssistantBytes = 0;
    std::size_t SystemBytes = 0;
    std::size_t IdentityBytes = 0;
    std::size_t GroundingBytes = 0;
    std::size_t TranscriptBytes = 0;
    std::size_t PromptBytes = 0;
    std::string PromptSHA256;
};

struct RenderedPrompt {
    std::string text;
    cliChatPromptDiagnostics diagnostics;
};

RenderedPrompt renderCLIChatPromptWithDiagnostics(
    Context const&, chat::Grounding const&, std::vector<runs::codeAgentChatMessage> const&, bool disableGrounding);

// The new message, for a tool that knows the conversation.
std::string cliChatResumePrompt(runs::codeAgentChatRequest const&);

// Whether the request works on a site or a design system.
bool isBuilderWork(runs::codeAgentChatRequest const&);

} // namespace zelvik::agentchat
