// An adapter's connection to a coding tool that speaks JSON-RPC. The tool's messages are handled one after the other,
// and a reply is only returned once everything that the tool sent before it has been handled. Otherwise an answer would
// lose its last words.
#pragma once

#include "services/airuntime/rpc_transport.h"

#include <condition_variable>
#include <functional>
#include <mutex>

namespace zelvik::airuntime {

// For a call that opens a session: the tool may start MCP servers or read a long history first.
inline constexpr Duration sessionOpenTimeout = std::chrono::seconds(60);

class RPCConnection {
public:
    // An error whose text can't be shown gets `defaultErrorText`.
    RPCConnection(std::unique_ptr<RPCTransport>, std::string defaultErrorText);

    // Passes on the tool's messages until it has ended. The handler must not call().
    void readMessages(std::function<void(RPCMessage const&)> const& handle);

    Result<json::Raw> call(Context const&, std::string_view method, json::Value params);

    template <class Response>
    Result<Response> call(Context const& context, std::string_view method, json::Value params)
    {
        auto response = json::decode<Response>(TRY(call(context, method, std::move(params))).text);
        return response ? std::move(response) : Result<Response>(fail(sanitizeError(response.error())));
    }

    bool hasEnded() const { return transport_->Messages().closed(); }

    Result<> notify(std::string_view method, json::Value params);
    Result<> respond(json::Raw const& id, json::Value result);
    void refuse(json::Raw const& id, std::int64_t code, std::string message);

    void close() { transport_->Close(); } // ends the tool

    // Ends the tool unless it runs a command in the background.
    bool closeIfIdle()
    {
        bool const isIdle = !transport_->RunsCommands();
        if (isIdle)
            close();
        return isIdle;
    }

    // Cancellations and deadlines stay as they are; any other error gets a text that may be shown to the user.
    Error sanitizeError(Error const&) const;

private:
    Result<> waitUntilHandled(Context const&, std::uint64_t messageCount);

    std::unique_ptr<RPCTransport> const transport_;
    std::string const defaultErrorText_;
    std::mutex mutex_; // guards what follows
    std::condition_variable_any changed_;
    std::uint64_t handled_ = 0;
    bool ended_ = false;
};

} // namespace zelvik::airuntime
