// Chat in which Claude Code or Codex is the model. Each answer is one run of the tool, which reads the wiki through the
// bridge's own MCP server.
#pragma once

#include "agentchat/chat_turn.h"
#include "agentchat/edit_proposals.h"
#include "chat/grounding.h"
#include "skills/skill_cache.h"

namespace zelvik::agentchat {

struct Dependencies {
    ConfigStore const& config;
    Keypair const* sealKey; // null if the device has none
    launch::ToolLauncher& launcher;
    agentcli::ToolSessions& sessions;
    builder::ToolNonces& nonces;
    generation::Generation& generation;
    chat::Grounding const& grounding;
    skills::skillCache const& skills;
    Log& log;
    Log& diagnostics;
    Clock& clock = systemClock();
    Duration timeLimit = std::chrono::minutes(30); // for one answer
};

class AgentChat {
public:
    explicit AgentChat(Dependencies);

    void registerRoutes(api::RouteTable&);

    // Stops every answer and waits up to three seconds, so that no tool goes on and no opened credential stays on disk.
    void stop();

private:
    struct Answer {
        std::string conversationID;
        generation::Subscription frames; // from the first one on
    };

    void handleCodeAgentChat(http::Request&, http::Reply&);

    // An error has Cause::HttpStatus and the status of the response; nothing of the turn is left then.
    Result<Answer> start(Context const&, runs::codeAgentChatRequest);
    Result<ChatTurn> prepareTurn(runs::codeAgentChatRequest) const;
    void preparePrompt(Context const&, ChatTurn&) const;

    Dependencies const with_;
    Cancellation running_ { Context::background() };
    ChatTurnServices const turnServices_;
    EditProposalRoute editProposals_;
    Tasks tasks_;
};

} // namespace zelvik::agentchat
