// The routes of the legacy chat: /v1/chat/completions, /chat/active, /chat/attach and /chat/stop.
#pragma once

#include "api/route_table.h"
#include "chat/durable_chat.h"

namespace zelvik::chat {

// Holds references, so the chats, the registry and the tasks must outlive it.
class ChatRoutes {
public:
    ChatRoutes(LocalChat& chat, DurableChat& durable, generation::genRegistry& registry, Tasks& tasks)
        : chat_(chat)
        , durable_(durable)
        , registry_(registry)
        , tasks_(tasks)
    {
    }

    // The chat handler is bound to this object's address, so the object must stay in place for as
    // long as the routes can be called.
    void registerRoutes(api::RouteTable&);

private:
    void handleChatCompletions(http::Request&, http::Reply&);
    void replyBuffered(Context const&, ChatTurn const&, http::Reply&);
    void replyStreamed(Context const&, ChatTurn const&, http::Reply&);
    // Takes the turn by value because the generation keeps it after the request has ended.
    void replyDurably(Context const&, std::string conversationID, ChatTurn, http::Reply&);

    LocalChat& chat_;
    DurableChat& durable_;
    generation::genRegistry& registry_;
    Tasks& tasks_;
};

} // namespace zelvik::chat
