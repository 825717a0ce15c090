// Requests to the daemon, as the shell's pages send them.
#pragma once

#include "net/http_client.h"
#include "soak/soak_daemon.h"

namespace zelvik::bench {

// Returns the response's body. Fails unless the status is 200.
Result<std::string> send(SoakDaemon::Life const&, std::string method, std::string_view path, std::string body = {});
Result<json::Value> post(SoakDaemon::Life const&, std::string_view path, json::Object body);

// Reads a stream of server-sent events to its end. `onEvent` gets the name, which may be empty, and the data.
using OnEvent = std::function<Result<>(std::string_view name, std::string_view data)>;
Result<> stream(SoakDaemon::Life const&, std::string method, std::string_view path, std::string body, OnEvent const&);

// Calls an MCP tool over HTTP and returns the response.
Result<std::string> callTool(SoakDaemon::Life const&, std::string_view name, json::Object arguments);

} // namespace zelvik::bench
