// Calls to a model provider through the model gateway, compared with direct ones. Everything is plain HTTP on loopback.

#include "base/log.h"
#include "benchmarks.h"
#include "figures.h"
#include "gateway/model_credential_gateway.h"
#include "net/http_client.h"
#include "net/http_server.h"
#include "programs.h"

namespace zelvik::bench {

using namespace std::chrono_literals;

namespace {

constexpr std::size_t uploadSize = 60'000'000;
constexpr int rounds = 200;
// pieceDelays expects exactly this many pieces, so both sides have to use the same constant.
constexpr int pieces = 40;

// Runs until the server stops. Port 0 lets the system choose a free port, so the address has to be
// printed; without the flush it would stay in the buffer when the output is a pipe.
Result<> serve(http::Handler handler)
{
    auto const server = TRY(http::Server::listen(0, std::move(handler), silentLog()));
    fmt::print("listening on http://127.0.0.1:{}\n", server->port());
    std::fflush(stdout);
    return server->serve();
}

// Responds to /v1/stream with pieces that each contain the time at which they were sent, and to anything else at once.
Result<> serveProvider(Arguments const&)
{
    return serve([](http::Request& request, http::Reply& reply) {
        // Reads the request to its end, piece by piece, without keeping it. A failed read counts
        // as the end, so the loop can't hang on an error.
        while (!request.readBody().value_or("").empty()) { }
        if (request.path != "/v1/stream")
            return reply.send(200, "ok");
        reply.headers.set("Content-Type", "text/event-stream");
        // The pause separates the pieces, so that they can arrive one by one. A whole stream takes
        // at least 80 ms.
        for (int i = 0; i < pieces && request.context.sleep(2ms); ++i)
            (void)reply.write(std::to_string(SteadyClock::now().time_since_epoch().count()));
    });
}

// The gateway with the given provider. A new grant is at /grant.
Result<> serveGateway(Arguments const& arguments)
{
    // The only argument is the provider's base URL.
    gateway::modelCredentialGateway gateway({ { "openai", arguments.at(0) } });
    api::RouteTable routes;
    gateway.registerRoutes(routes);
    // The handler refers to the local gateway and routes, which is fine because serve() doesn't
    // return while the server runs.
    return serve([&](http::Request& request, http::Reply& reply) {
        request.path == "/grant" ? reply.send(200, gateway.issue("run", "openai", "key", 1h, 4096).value())
                                 : routes.serve(request, reply);
    });
}

// One of the two ways to the provider. They differ only in the server and the prefix, so the same
// requests can be sent both ways. The server is held by reference and has to outlive the target.
struct Target {
    LocalServer const& server;
    std::string prefix;
    std::string token;

    http::ClientRequest post(std::string_view path, std::string body = "{}") const
    {
        http::ClientRequest request { .method = "POST", .url = server.url(prefix + std::string(path)) };
        request.headers.set("Authorization", "Bearer " + token);
        request.body = std::move(body);
        return request;
    }
};

// Turns any status other than 200 into an error, so that a quick refusal isn't measured as a quick
// answer.
Result<> checked(Result<http::ClientResponse> const& response)
{
    if (!response)
        return fail(response.error());
    return response->status == 200 ? Result<>() : fail("status {}: {}", response->status, response->body);
}

// The clock stops when the headers arrive, not when the response is complete. The request is built
// before it starts.
Result<double> timeToFirstByte(Target const& target)
{
    auto request = target.post("/v1/now");
    SteadyTime received;
    request.onHeaders = [&](auto&) { received = SteadyClock::now(); };
    auto const start = SteadyClock::now();
    TRY(checked(http::send(Context::background(), request)));
    return std::chrono::duration<double, std::milli>(received - start).count();
}

// How long each piece of a stream was on its way. Pieces that arrive together count as one, and fail the measurement.
Result<std::vector<double>> pieceDelays(Target const& target)
{
    std::vector<double> delays;
    auto request = target.post("/v1/stream");
    request.onBody = [&](std::string_view piece) -> Result<> {
        // The copy gives atoll the terminating null that a string view lacks.
        SteadyTime const sent(Duration(std::atoll(std::string(piece).c_str())));
        delays.push_back(std::chrono::duration<double, std::milli>(SteadyClock::now() - sent).count());
        return {};
    };
    TRY(checked(http::send(Context::background(), request)));
    // Every call of onBody counts as one piece. If two arrive together, there are 39 delays
    // instead of 40, and the digits of two times have run into one number, so the delays are
    // worthless.
    if (delays.size() != pieces)
        return fail("{} pieces arrived as {}", pieces, delays.size());
    return delays;
}

Result<> measureGateway()
{
    // The provider starts first because the gateway needs its URL.
    auto const provider = TRY(LocalServer::start(subcommand({ "model-provider" })));
    auto const gateway = TRY(LocalServer::start(subcommand({ "model-gateway", provider->url("") })));
    // One grant serves all requests. The direct ones carry it too, though the provider ignores it,
    // so that both ways send the same headers.
    auto const grant = TRY(http::send(Context::background(), { .url = gateway->url("/grant") })).body;
    Target const direct { *provider, "", grant };
    Target const through { *gateway, "/internal/model-gateway/openai", grant };

    std::vector<double> ours, theirs;
    for (int round = 0; round < rounds; ++round) {
        theirs.push_back(TRY(timeToFirstByte(direct)));
        ours.push_back(TRY(timeToFirstByte(through)));
    }
    // What counts is the difference of the medians: 0.4 ms direct and 0.9 ms through the gateway
    // make 0.5 ms added.
    auto const added = median(ours) - median(theirs);
    print({ "First byte through the model gateway", formatTime(median(ours)), formatTime(median(theirs)), "direct",
        "1 ms more", added <= 1 });

    // From here on the vectors hold the delays of the 40 pieces of one stream each, no longer the
    // 200 rounds.
    theirs = TRY(pieceDelays(direct));
    ours = TRY(pieceDelays(through));
    print({ "Delay of each streamed piece", formatTime(median(ours)), formatTime(median(theirs)), "direct", "1 ms more",
        median(ours) - median(theirs) <= 1 });

    // A gateway that held the whole request in memory would grow by about 60 MB and miss the limit
    // of 10 MB by far.
    auto const before = gateway->memory();
    TRY(checked(http::send(Context::background(), through.post("/v1/upload", std::string(uploadSize, 'x')))));
    auto const growth = (gateway->peakMemory() - before) / 1024;
    print({ "Additional memory for a request of 60 MB", fmt::format("{:.1f} MB", growth), "", "", "10 MB",
        growth <= 10 });
    return {};
}

Benchmark const benchmark("gateway", measureGateway);
// measureGateway starts these two by name, so the names have to match the ones there.
Subcommand const providerCommand("model-provider", serveProvider);
Subcommand const gatewayCommand("model-gateway", serveGateway);

} // namespace

} // namespace zelvik::bench
