// Builder events notify a builder's page of an assistant's changes. The process that ran the tool posts an event to the
// daemon, which forwards it to the conversation's subscribers.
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

// The event for a tool's result; none if the tool changed nothing that a page shows.
std::optional<runtimeBuilderEvent> builderEvent(json::Value const& result);

// Wraps the event for an AI runtime turn. The turn fills in the session and sequence fields.
Result<airuntimeprotocol::EventEnvelope> runtimeBuilderToolEvent(runtimeBuilderEvent const&, Time now);

// The nonces issued to tool processes, by conversation. Conversation ids are trimmed. Thread-safe.
class ToolNonces {
public:
    // Sets the conversation's nonce for one run, replacing any earlier one.
    void issue(std::string_view conversationId, toolcontext::ToolNonce);
    // Does nothing if the nonce has been replaced.
    void releaseLocalToolNonce(std::string_view conversationId, toolcontext::ToolNonce const&);

    // For a provider's persistent session: returns the same nonce on every call.
    toolcontext::ToolNonce managedBuilderToolNonce(std::string_view conversationId);

    bool validLocalToolNonce(std::string_view conversationId, std::string_view nonce) const;

private:
    using ByConversation = std::map<std::string, std::string, std::less<>>;

    mutable std::mutex mutex_; // guards the fields below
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

    // Returns the queue of the conversation's events for an AI runtime turn. It stays registered until it is released
    // or a later turn replaces it. Null for an empty conversation id.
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
