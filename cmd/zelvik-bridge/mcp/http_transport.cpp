#include "mcp/server.h"

namespace zelvik::mcp {

void MCPServer::handleMCPHTTP(http::Request& request, http::Reply& reply) const
{
    reply.headers.set("Access-Control-Allow-Methods", "POST, OPTIONS");
    reply.headers.set("Access-Control-Allow-Headers", "Content-Type, Authorization");
    if (request.method != "POST")
        return http::writePlainError(reply, 405, "method not allowed");

    auto const message = http::readJSON<rpcRequest>(request);
    if (!message)
        return http::writeJSON(reply, 400, rpcFailure({}, rpc::parseError, "Parse error", message.error().text()));
    // The id is sent back, and escaping can make it six times as long.
    if (message->id.text.size() > 64 << 10)
        return http::writeJSON(reply, 400, rpcFailure({}, rpc::invalidRequest, "Invalid Request: the id is too long"));
    if (auto const response = dispatch(request.context, *message))
        http::writeJSON(reply, 200, *response);
    else
        reply.send(204, "");
}

} // namespace zelvik::mcp
