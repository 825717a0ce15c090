// JSON-RPC 2.0 with a coding tool's process, as the adapters see it.
#pragma once

#include "base/json.h"
#include "base/queue.h"

namespace zelvik::airuntime {

struct RPCError {
    std::int64_t Code = 0;
    std::string Message;

    static constexpr auto fields
        = json::fields(json::field("code", &RPCError::Code), json::field("message", &RPCError::Message));
};

// A notification of the tool, or a request when it has an id. The tool may use any JSON value as an id, also 0.
struct RPCMessage {
    json::Raw ID;
    std::string Method;
    json::Raw Params;
};

struct RPCReply {
    json::Raw Result;
    // How many messages the tool had sent before this reply since it was started. An adapter that must not act on a
    // reply before it has handled those messages compares this with its own count.
    std::uint64_t MessagesBefore = 0;
};

inline constexpr ErrorKind errRPCEnded { "managed RPC process ended" };
inline constexpr ErrorKind errRPCClosed { "managed RPC process is closed" };
// The tool answered with an error; code() is its code, and detail<RPCReply>() says what it had sent before.
inline constexpr ErrorKind errRPCRefused { "provider RPC error" };

// Every operation may be called from several threads at once.
class RPCTransport {
public:
    virtual ~RPCTransport() = default;

    // Sends a request and waits for its reply. A reply waits behind earlier messages that nobody has taken from
    // Messages(), so the thread that reads those must never call.
    virtual Result<RPCReply> Call(
        Context const&, std::string_view method, std::optional<json::Value> params = std::nullopt)
        = 0;

    // These return as soon as the message is written.
    virtual Result<> Notify(std::string_view method, std::optional<json::Value> params = std::nullopt) = 0;
    virtual Result<> Respond(json::Raw const& id, json::Value result) = 0;
    virtual Result<> RespondError(json::Raw const& id, RPCError) = 0;

    // What the tool sends by itself, in order. Closed when the tool has ended.
    virtual Queue<RPCMessage>& Messages() = 0;

    // Whether the tool runs commands, also such as no turn waits for.
    virtual bool RunsCommands() const { return false; }

    // Ends the tool and fails every waiting and later call.
    virtual void Close() = 0;
};

} // namespace zelvik::airuntime
