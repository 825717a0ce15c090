// Whoever shows a conversation while its answer is being made.
#pragma once

#include <string>

namespace zelvik::generation {

class LiveConversations {
public:
    virtual ~LiveConversations() = default;

    // Hands a server-sent-event frame to everybody who watches the conversation. False when it isn't live.
    virtual bool record(std::string const& conversationId, std::string const& frame) = 0;
};

} // namespace zelvik::generation
