// One answer of a coding tool, from its start to the saved text.
#pragma once

#include "agentcli/tool_sessions.h"
#include "builder/builder_events.h"
#include "generation/generation.h"
#include "launch/open_router.h"
#include "launch/subscription_credential.h"
#include "launch/tool_launcher.h"
#include "runs/chat_request.h"

namespace zelvik::agentchat {

struct ChatTurn {
    runs::codeAgentChatRequest request; // ConversationID is set, also if the client has named none
    std::string prompt;
    Path folder;
    launch::openRouterOverride openRouter;
    launch::SubscriptionEnvironment subscription;
    toolcontext::ToolNonce nonce; // empty unless the chat works on a site or a design system
    std::string sessionKey;       // where the tool's session is kept; empty if no later turn continues it
    std::string resumedSession;   // empty for a new session
    std::function<void()> cancel; // ends the turn's context
};

struct ChatTurnServices {
    launch::ToolLauncher& launcher;
    agentcli::ToolSessions& sessions;
    builder::ToolNonces& nonces;
    generation::AnswerStore& answers;
    Log& log;
    Log& diagnostics;
    Clock& clock;
    Context untilShutdown; // for saving the answer
};

// Runs the tool. Everything that a client sees goes into the generation, which is finished in the end.
void runCodeAgentChat(
    Context const&, ChatTurnServices const&, ChatTurn&, std::shared_ptr<generation::activeGen> const&);

} // namespace zelvik::agentchat
