// How a builder's page learns that an assistant has changed something: the process that ran the tool posts an event to
// the daemon, which hands it to whoever shows that conversation.
#pragma once

#include "api/route_table.h"
#include "base/log.h"
#include "base/queue.h"
#include "generation/registry.h"
#include "lib/airuntimeprotocol/event_envelope.h"
#include "toolcontext/tool_context.h"

#include <memory>

namespace zelvik::builder {

struct runtimeBuilderEvent {
    std::string Event;
    json::Raw Data;
};

// The event that a tool's result stands for; nothing when it changed nothing that a page shows.
std::optional<runtimeBuilderEvent> builderEvent(json::Value const& result);

// The same event for an AI runtime turn, which fills in its own place in the conversation.
Result<airuntimeprotocol::EventEnvelope> runtimeBuilderToolEvent(runtimeBuilderEvent const&, Time now);

// The current secret of each conversation whose tool process received one. Conversation ids count without the blanks
// around them. Safe from every thread.
class ToolNonces {
public:
    // For one run: replaces the conversation's nonce until the run gives it back.
    void issue(std::string_view conversationId, toolcontext::ToolNonce);
    void releaseLocalToolNonce(
        std::string_view conversationId, toolcontext::ToolNonce const&); // only while it still is this one

    // For a provider's lasting session: the same one at every call.
    toolcontext::ToolNonce managedBuilderToolNonce(std::string_view conversationId);

    bool validLocalToolNonce(std::string_view conversationId, std::string_view nonce) const;

private:
    using ByConversation = std::map<std::string, std::string, std::less<>>;

    mutable std::mutex mutex_; // guards both
    ByConversation localToolNonces_;
    ByConversation managedToolNonces_;
};

class BuilderEvents {
public:
    using Sink = Queue<runtimeBuilderEvent>;

    BuilderEvents(ToolNonces const& nonces, generation::genRegistry& generations, Log& diagnostics)
        : nonces_(nonces)
        , generations_(generations)
        , diagnostics_(diagnostics)
    {
    }

    // An AI runtime turn takes the events of its conversation from here, until it lets go of the registration. A later
    // turn of the same conversation takes its place. Nothing without a conversation.
    std::shared_ptr<Sink> registerRuntimeBuilderEventSink(std::string_view conversationId);

    void registerRoutes(api::RouteTable&);

private:
    bool checkToolNonce(http::Request&, http::Reply&) const;
    void handleInternalBuilderEvent(http::Request&, http::Reply&);
    bool offer(std::string const& conversationId, runtimeBuilderEvent const&);

    ToolNonces const& nonces_;
    generation::genRegistry& generations_;
    Log& diagnostics_;

    std::mutex mutex_; // guards runtimeBuilderEvents_
    std::map<std::string, std::weak_ptr<Sink>> runtimeBuilderEvents_;
};

} // namespace zelvik::builder
