// What a chat request may ask for.
#pragma once

#include "runs/chat_request.h"

namespace zelvik::agentchat {

// Copies the execution that the request selects into its other fields. A failure leaves the request unchanged.
Result<> applyChatExecution(runs::codeAgentChatRequest&);

// Brings the tool, the model and the effort into their usual form and refuses what no tool could answer.
Result<> checkChatRequest(runs::codeAgentChatRequest&);

bool hasUserMessage(std::vector<runs::codeAgentChatMessage> const&); // one that is not blank

std::size_t encodedBytes(std::vector<runs::codeAgentChatImage> const&); // of their Base64 texts

// Names the tool's session that the next turn of the same kind resumes. Empty if turns of this request never do.
std::string cliChatSessionKey(std::string_view conversationID, runs::codeAgentChatRequest const&);

} // namespace zelvik::agentchat
