#include "mcp/server.h"

#include "base/log.h"
#include "platform/program.h"

namespace zelvik {

namespace {

// One response is one line and one write.
Result<> writeRPC(int output, rpcResponse const& response)
{
    return writeAll(output, json::encode(response) + "\n");
}

void writeRPCError(int output, Log& log, rpcResponse const& response)
{
    if (auto const written = writeRPC(output, response); !written)
        log("write rpc error: {}", written.error().text());
}

} // namespace

Result<> MCPServer::RunStdio(Context const& context, Log& log, int input, int output) const
{
    log("stdio MCP server ready - awaiting initialize");
    LineReader lines(input);
    while (!context.ended()) {
        auto const line = lines.next(context);
        if (!line) {
            if (context.ended())
                break;
            if (!line.error().is(Cause::Closed))
                return fail(line.error().within("read"));
            log("stdin closed - exiting");
            break;
        }
        auto const request = json::decode<rpcRequest>(*line);
        if (!request) {
            writeRPCError(output, log, rpcFailure({}, rpc::parseError, "Parse error", request.error().text()));
            continue;
        }
        if (request->jsonrpc != "2.0") {
            writeRPCError(
                output, log, rpcFailure(request->id, rpc::invalidRequest, "Invalid Request: jsonrpc must be '2.0'"));
            continue;
        }
        if (auto const response = dispatch(context, *request))
            TRY(within("write", writeRPC(output, *response)));
    }
    return {};
}

} // namespace zelvik
