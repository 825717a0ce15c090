#include "mcp/server.h"

#include "base/log.h"
#include "mcp/input_watch.h"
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

Result<> MCPServer::RunStdio(Context const& context, Log& log, int input, int output, Clock& clock) const
{
    log("stdio MCP server ready - awaiting initialize");
    LineReader lines(input);
    InputWatch watch(context, input, clock, log);
    while (!context.ended()) {
        auto const line = lines.next(watch.context());
        if (!line) {
            if (context.ended())
                break;
            if (!line.error().is(Cause::Closed) && !watch.context().ended())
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
        watch.beginCall();
        auto const response = dispatch(watch.context(), *request);
        watch.endCall();
        if (response) {
            auto written = writeRPC(context, output, *response);
            if (!written && !context.ended())
                return within("write", std::move(written));
        }
    }
    return {};
}

} // namespace zelvik::mcp
