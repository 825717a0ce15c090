// Runs the tool calls of a local model and records them in the conversation.
#pragma once

#include "chat/messages.h"
#include "mcp/catalogue.h"

namespace zelvik::chat {

struct ToolOutcome {
    std::string text;                   // for the model; "error: …" if the call failed
    std::string editProposal = {};      // JSON for the client; empty if the result is none
    std::string generatedArtifact = {}; // likewise
};

// A call without a name, or with arguments that are not a JSON object, is not run.
ToolOutcome runOneTool(Context const&, mcp::ToolCatalogue const&, llmserver::oaiFunctionCall const&);

// The text items of a tool result, one per line; the whole result as JSON if it has no list of items.
std::string toolResultText(mcp::mcpResult const&);

// The model's turn as it is sent back in the next request.
oaiMessage assistantToolCallMessage(std::string text, std::vector<oaiToolCall> calls);

oaiMessage toolResultMessage(oaiToolCall const&, std::string resultText);

// After a prompt didn't fit: cuts the longest tool results, so that also the answer has room. Returns false if there is
// nothing left to cut.
bool shortenToolResults(Messages&, llmserver::ContextOverflow const&);

} // namespace zelvik::chat
