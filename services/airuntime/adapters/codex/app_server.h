// The calls that the adapter makes to `codex app-server`.
#pragma once

#include "services/airuntime/adapters/codex/models.h"
#include "services/airuntime/adapters/codex/protocol.h"
#include "services/airuntime/handshake.h"
#include "services/airuntime/rpc_connection.h"

namespace zelvik::airuntime::codex {

struct ClientInfo {
    std::string name = "zelvik";
    std::string title = "Zelvik";
    std::string version = "unknown";

    static constexpr auto fields = json::fields(json::field("name", &ClientInfo::name),
        json::field("title", &ClientInfo::title), json::field("version", &ClientInfo::version));
};

class AppServer {
public:
    AppServer(RPCConnection& connection, ClientInfo client, std::int64_t supportedProtocolMajor)
        : connection_(connection)
        , client_(std::move(client))
        , supportedProtocolMajor_(supportedProtocolMajor)
    {
    }

    Result<> initialize(Context const&);

    // Whether the process runs, and has accepted us or wasn't asked yet.
    bool isUsable() const { return !handshake_.hasFailed() && !connection_.hasEnded(); }

    Result<Models> listModels(Context const&);

    // Return the thread's id.
    Result<std::string> startThread(Context const&, json::Object params);
    Result<std::string> resumeThread(Context const&, std::string const& threadId, json::Object params);

    // Lets Codex unload the thread, with its MCP servers, once it has been idle for a while.
    void releaseThread(Context const&, std::string const& threadId);

    Result<std::string> startTurn(Context const&, json::Object params); // returns the turn's id
    Result<> steerTurn(Context const&, std::string const& threadId, std::string const& turnId, std::string input);

    // Also ends the turn's commands. Fails when the turn hasn't started yet, or has ended.
    Result<> interruptTurn(Context const&, std::string const& threadId, std::string const& turnId);

    // The turn as it is stored, once it has ended.
    Result<std::optional<Turn>> findEndedTurn(Context const&, std::string const& threadId, std::string const& turnId);

private:
    Result<> shakeHands(Context const&);
    Result<std::string> openThread(Context const&, std::string_view method, json::Object params);
    // For a request that Codex may not know. It doesn't always say so.
    void callIfKnown(Context const&, std::string_view method, std::string const& threadId);

    RPCConnection& connection_;
    ClientInfo const client_;
    std::int64_t const supportedProtocolMajor_;
    Handshake<void> handshake_;
};

} // namespace zelvik::airuntime::codex
