#include "mcp/stdio_requests.h"

#include "platform/program.h"

namespace zelvik::mcp {

namespace {

struct CancelParams {
    json::Raw requestId;

    static constexpr auto fields = json::fields(json::field("requestId", &CancelParams::requestId));
};

} // namespace

StdioRequests::StdioRequests(Context const& context, int input, Log& log)
    : reading_(context)
    , reader_(reading_.context(), log)
{
    reader_.start("MCP input", [this, input](Context const& untilEnd) {
        read(untilEnd, input);
        requests_.close();
    });
}

Result<std::shared_ptr<StdioRequests::Request>> StdioRequests::next(Context const& context)
{
    auto request = requests_.pop(context);
    if (!request && request.error().is(Cause::Closed) && failure_) // only then has the reader ended
        return fail(*failure_);
    return request;
}

void StdioRequests::read(Context const& context, int input)
{
    LineReader lines(input);
    while (true) {
        auto const line = lines.next(context);
        if (!line) {
            failure_ = line.error();
            return;
        }
        auto const request = std::make_shared<Request>(reading_.context(), json::decode<rpcRequest>(*line));
        if (request->message && request->message->method == "notifications/cancelled")
            cancel(request->message->params);
        std::erase_if(known_, [](auto const& known) { return known.expired(); });
        known_.push_back(request);
        if (!requests_.push(context, request))
            return;
    }
}

void StdioRequests::cancel(json::Raw const& params) const
{
    auto const cancelled = json::decode<CancelParams>(params.text);
    if (!cancelled || cancelled->requestId.empty())
        return;
    for (auto const& known : known_) {
        if (auto const request = known.lock();
            request && request->message && request->message->id == cancelled->requestId)
            request->cancellation.cancel();
    }
}

} // namespace zelvik::mcp
