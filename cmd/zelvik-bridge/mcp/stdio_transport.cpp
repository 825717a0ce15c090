#include "mcp/server.h"

#include "base/log.h"
#include "mcp/input_watch.h"
#include "mcp/stdio_requests.h"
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
    InputWatch watch(context, input, clock, log);
    StdioRequests requests(watch.context(), input, log);
    while (!context.ended()) {
        auto const next = requests.next(watch.context());
        if (!next) {
            if (context.ended())
                break;
            if (!next.error().is(Cause::Closed) && !watch.context().ended())
                return fail(next.error().within("read"));
            log("stdin closed - exiting");
            break;
        }
        auto const& request = (*next)->message;
        if (!request) {
            writeRPCError(context, output, log, rpcFailure({}, rpc::parseError, "Parse error", request.error().text()));
            continue;
        }
        if (request->jsonrpc != "2.0") {
            writeRPCError(context, output, log,
                rpcFailure(request->id, rpc::invalidRequest, "Invalid Request: jsonrpc must be '2.0'"));
            continue;
        }
        auto const& call = (*next)->cancellation.context();
        auto const isGivenUp = [&] { return call.cancelled() && !watch.context().ended(); };
        if (isGivenUp())
            continue;
        watch.beginCall();
        auto response = dispatch(call, *request);
        watch.endCall();
        if (response && !isGivenUp()) {
            auto written = writeRPC(context, output, *response);
            if (!written && !context.ended())
                return within("write", std::move(written));
        }
    }
    return {};
}

} // namespace zelvik::mcp
