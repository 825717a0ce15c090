#include "mcp/server.h"

#include "base/log.h"
#include "platform/program.h"

namespace zelvik::mcp {

namespace {

// One response is one line.
Result<> writeRPC(Context const& context, int output, rpcResponse const& response)
{
    return writeAll(output, json::encode(response) + "\n", context);
}

void writeRPCError(Context const& context, int output, Log& log, rpcResponse const& response)
{
    if (auto const written = writeRPC(context, output, response); !written)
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
            writeRPCError(context, output, log, rpcFailure({}, rpc::parseError, "Parse error", request.error().text()));
            continue;
        }
        if (request->jsonrpc != "2.0") {
            writeRPCError(context, output, log,
                rpcFailure(request->id, rpc::invalidRequest, "Invalid Request: jsonrpc must be '2.0'"));
            continue;
        }
        if (auto const response = dispatch(context, *request)) {
            auto written = writeRPC(context, output, *response);
            if (!written && !context.ended())
                return within("write", std::move(written));
        }
    }
    return {};
}

} // namespace zelvik::mcp
