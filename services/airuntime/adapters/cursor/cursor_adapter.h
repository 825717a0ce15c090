// The adapter for the Cursor agent. One agent process serves all turns; each turn is one prompt in a session of its
// own.
#pragma once

#include "base/log.h"
#include "lib/airuntimeprotocol/adapter.h"
#include "services/airuntime/rpc_transport.h"

namespace zelvik::airuntime::cursor {

struct SetupStatus {
    bool Installed = false;
    bool Authenticated = false;
    std::string Version;
    std::string UpdateAvailable;
};

struct ResolvedImage {
    std::string MIMEType;
    std::string Data; // in Base64
};

struct MCPEnvironmentVariable {
    std::string name;
    std::string value;
    static constexpr auto fields = json::fields(
        json::field("name", &MCPEnvironmentVariable::name), json::field("value", &MCPEnvironmentVariable::value));
};

struct MCPServer {
    std::string name;
    std::string command;
    std::vector<std::string> args; // agents refuse a server without args or env, so both are always sent
    std::vector<MCPEnvironmentVariable> env;
    static constexpr auto fields
        = json::fields(json::field("name", &MCPServer::name), json::field("command", &MCPServer::command),
            json::field("args", &MCPServer::args), json::field("env", &MCPServer::env));
};

struct MCPServers {
    std::vector<MCPServer> servers;
    std::function<void()> cleanup; // optional; called once, when the turn has ended
};

struct Config {
    airuntimeprotocol::ProviderInstance Instance; // of the provider "cursor"
    std::unique_ptr<RPCTransport> Transport;
    std::string WorkingDirectory;                             // for turns that name none
    std::function<Result<SetupStatus>(Context const&)> Setup; // optional
    std::function<Result<ResolvedImage>(Context const&, airuntimeprotocol::AttachmentRef const&)>
        ResolveImage;                                                                                  // optional
    std::function<Result<MCPServers>(Context const&, airuntimeprotocol::ExecutionRequest const&)> MCP; // optional
    std::string ClientName = "zelvik";
    std::string ClientTitle = "Zelvik";
    std::string ClientVersion = "unknown";
    std::string AuthMethodID = "cursor_login";
    std::string ModelConfigID = "model"; // selects the model when the agent doesn't say which option does
    bool ResumeVerified = false;         // resuming is known to work with this version of the agent
};

// The agent is first contacted by Describe, Start or Resume. When that handshake fails, the adapter is not usable.
// Destroying the adapter ends the agent and waits for the turns to end.
Result<std::shared_ptr<airuntimeprotocol::Adapter>> New(Config, Log&, Clock const&);

} // namespace zelvik::airuntime::cursor
