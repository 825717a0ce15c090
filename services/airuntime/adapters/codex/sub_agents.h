// The sub-agents that work for a turn, each on a thread of its own. They go on when the turn is interrupted.
#pragma once

#include "services/airuntime/adapters/codex/protocol.h"

namespace zelvik::airuntime::codex {

class SubAgents {
public:
    // Takes every item of the turn and of its sub-agents, as some name a new agent.
    void addFrom(Item const& item)
    {
        for (auto const& threadId : item.receiverThreadIds)
            turns_.try_emplace(threadId);
        if (!item.agentThreadId.empty())
            turns_.try_emplace(item.agentThreadId);
    }

    bool contains(std::string const& threadId) const { return turns_.contains(threadId); }

    // Takes every notification about a sub-agent's thread.
    void follow(std::string_view method, std::string const& threadId, std::string const& turnId)
    {
        if (method == "turn/completed")
            turns_[threadId].clear();
        else if (!turnId.empty())
            turns_[threadId] = turnId;
    }

    std::map<std::string, std::string> const& turns() const { return turns_; }

private:
    std::map<std::string, std::string> turns_; // running turn by thread id; empty for an idle agent
};

} // namespace zelvik::airuntime::codex
