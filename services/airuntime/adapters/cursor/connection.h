// The connection to the agent. The agent's messages are handled one after the other, and a reply is only returned once
// everything that the agent sent before it has been handled. Otherwise an answer would lose its last words.
#pragma once

#include "services/airuntime/rpc_transport.h"

#include <condition_variable>
#include <functional>
#include <mutex>

namespace zelvik::airuntime::cursor {

// Cancellations and deadlines stay as they are; any other error gets a text that may be shown to the user.
Error sanitizeError(Error);

class Connection {
public:
    explicit Connection(std::unique_ptr<RPCTransport>);

    // Passes on the agent's messages until it has ended. The handler must not call().
    void readMessages(std::function<void(RPCMessage const&)> const& handle);

    // A null or missing result gives an empty response.
    template <class Response>
    Result<Response> call(Context const& context, std::string_view method, json::Value params)
    {
        auto const result = TRY(call(context, method, std::move(params)));
        if (result.empty() || result.text == "null")
            return Response();
        auto response = json::decode<Response>(result.text);
        if (!response)
            return fail(sanitizeError(std::move(response).error()));
        return response;
    }

    Result<json::Raw> call(Context const&, std::string_view method, json::Value params);

    Result<> notify(std::string_view method, json::Value params);
    Result<> respond(json::Raw const& id, json::Value result);
    void refuse(json::Raw const& id, std::int64_t code, std::string message);

    void close() { transport_->Close(); } // ends the agent

private:
    Result<> waitUntilHandled(Context const&, std::uint64_t messageCount);

    std::unique_ptr<RPCTransport> const transport_;
    std::mutex mutex_; // guards what follows
    std::condition_variable_any changed_;
    std::uint64_t handled_ = 0;
    bool ended_ = false;
};

} // namespace zelvik::airuntime::cursor
