#include "gateway/model_credential_gateway.h"

#include "net/http_client.h"
#include "net/http_server.h"
#include "testing/error_text.h"
#include "testing/foreign_server.h"
#include "testing/recorded_log.h"
#include "testing/test_clock.h"

#include <condition_variable>
#include <gmock/gmock.h>
#include <thread>

namespace zelvik::gateway {
namespace {

using namespace std::chrono_literals;
using ::testing::AnyOf;
using ::testing::HasSubstr;

// A server that runs as long as the test.
class Running {
public:
    explicit Running(http::Handler handler)
        : server_(http::Server::listen(0, std::move(handler), log_).value())
        , thread_([this] { EXPECT_TRUE(server_->serve()); })
    {
    }
    ~Running()
    {
        server_->shutdown(0s);
        thread_.join();
    }
    std::string url(std::string_view path = "") const
    {
        return fmt::format("http://127.0.0.1:{}{}", server_->port(), path);
    }

private:
    testing::RecordedLog log_;
    std::unique_ptr<http::Server> server_;
    std::thread thread_;
};

struct ModelGateway : ::testing::Test {
    struct Received {
        std::string method;
        std::string target;
        http::Headers headers;
        std::string body;
    };

    http::ClientResponse send(std::string path, http::Headers headers, std::string method = "POST")
    {
        return http::send(forever,
            { .method = std::move(method),
                .url = daemon.url("/internal/model-gateway/" + path),
                .headers = std::move(headers),
                .body = R"({"model":"m"})",
                .redirects = 0,
                .decompress = false })
            .value();
    }

    static http::Headers bearer(std::string const& token)
    {
        http::Headers headers;
        headers.set("Authorization", "Bearer " + token);
        return headers;
    }

    Context const forever = Context::background();
    std::vector<Received> received; // by the provider
    http::Handler respond = [](http::Request&, http::Reply& reply) { reply.send(200, "answer"); };
    Running provider { [this](http::Request& request, http::Reply& reply) {
        received.push_back(
            { request.method, request.path + "?" + request.query, request.headers, request.body().value() });
        respond(request, reply);
    } };
    testing::TestClock clock;
    modelCredentialGateway gateway {
        { { "anthropic", provider.url("/") }, { "openai", provider.url() }, { "openrouter", provider.url() } }, clock
    };
    api::RouteTable routes;
    Running daemon { [this](http::Request& request, http::Reply& reply) { routes.serve(request, reply); } };

    ModelGateway() { gateway.registerRoutes(routes); }
};

TEST_F(ModelGateway, ChecksWhatAGrantIsIssuedFor)
{
    struct Case {
        char const* run;
        char const* provider;
        char const* credential;
        Duration lifetime;
        int requests;
        std::string error;
    };
    std::string const incomplete = "model credential grant requires a run, supported provider, and credential";
    std::string const expiry = "model credential grant expiry is outside the allowed window";
    std::string const limit = "model credential grant request limit is outside the allowed range";
    for (auto const& each : std::initializer_list<Case> {
             { " run-1 ", " Anthropic ", "key", 12h, 4096, "" },
             { "run-1", "openai", "key", 1ns, 1, "" },
             { " ", "openai", "key", 1h, 1, incomplete },
             { "run-1", "other", "key", 1h, 1, incomplete },
             { "run-1", "openai", " ", 1h, 1, incomplete },
             { "run-1", "openai", "key", 0s, 1, expiry },
             { "run-1", "openai", "key", 12h + 1ns, 1, expiry },
             { "run-1", "openai", "key", 1h, 0, limit },
             { "run-1", "openai", "key", 1h, 4097, limit },
         }) {
        auto const token = gateway.issue(each.run, each.provider, each.credential, each.lifetime, each.requests);
        EXPECT_EQ(testing::errorText(token), each.error);
        if (token) {
            EXPECT_THAT(*token, ::testing::MatchesRegex("zvg_[0-9a-f]{64}"));
        }
    }
}

TEST_F(ModelGateway, AGrantEndsAfterItsRequestsOrItsLifetime)
{
    auto const token = gateway.issue("run-1", "anthropic", "secret", 2h, 2).value();
    EXPECT_FALSE(gateway.redeem(token, "openai")) << "doesn't use up a request";
    EXPECT_EQ(gateway.redeem(" " + token + " ", "anthropic"), "secret");
    EXPECT_EQ(gateway.redeem(token, "anthropic"), "secret");
    EXPECT_FALSE(gateway.hasEnded(token));
    EXPECT_FALSE(gateway.redeem(token, "anthropic"));
    EXPECT_TRUE(gateway.hasEnded(token));

    auto const second = gateway.issue("run-1", "anthropic", "secret", 2h, 2).value();
    clock.advance(2h - 1ns);
    EXPECT_TRUE(gateway.redeem(second, "anthropic"));
    clock.advance(1ns);
    EXPECT_FALSE(gateway.redeem(second, "anthropic"));
}

TEST_F(ModelGateway, PutsTheCredentialInPlaceOfTheToken)
{
    auto const token = gateway.issue("run-1", "anthropic", "secret", 2h, 9).value();
    http::Headers asKey;
    asKey.set("X-Api-Key", token);
    asKey.set("Accept-Encoding", "gzip");
    asKey.add("anthropic-beta", "one");
    asKey.add("anthropic-beta", "two");
    respond = [](http::Request&, http::Reply& reply) {
        reply.headers.set("Content-Encoding", "gzip");
        reply.headers.set("Location", "/elsewhere");
        reply.send(307, "not really gzip");
    };
    for (auto const& headers : { asKey, bearer(token) }) {
        auto const answer = send("Anthropic/v1/models%3Fa%20b?beta=true&c=%2F", headers);
        EXPECT_EQ(answer.status, 307) << "a redirect is not followed";
        EXPECT_EQ(answer.headers.get("Location"), "/elsewhere");
        EXPECT_EQ(answer.headers.get("Content-Encoding"), "gzip");
        EXPECT_EQ(answer.body, "not really gzip");
    }
    ASSERT_EQ(received.size(), 2u);
    EXPECT_EQ(received[0].headers.get("x-api-key"), "secret");
    EXPECT_FALSE(received[0].headers.has("Authorization"));
    EXPECT_EQ(received[1].headers.get("Authorization"), "Bearer secret");
    EXPECT_FALSE(received[1].headers.has("x-api-key"));
    for (auto const& [method, target, headers, body] : received) {
        EXPECT_EQ(method, "POST");
        EXPECT_EQ(target, "/v1/models?a b?beta=true&c=%2F");
        EXPECT_EQ(body, R"({"model":"m"})");
        for (auto const& [name, value] : headers)
            EXPECT_THAT(value, ::testing::Not(HasSubstr(token))) << name;
    }
    EXPECT_EQ(std::ranges::count(received[0].headers, "anthropic-beta", [](auto& each) { return each.first; }), 2);

    auto both = bearer(token);
    both.set("x-api-key", "the tool's own");
    send("anthropic/v1/messages", both);
    EXPECT_EQ(received.back().headers.get("Authorization"), "Bearer secret");
    EXPECT_FALSE(received.back().headers.has("x-api-key"));

    http::Headers ofOther;
    ofOther.set("x-api-key", gateway.issue("run-1", "openai", "secret", 2h, 9).value());
    send("openai/v1/responses", ofOther);
    EXPECT_EQ(received.back().headers.get("Authorization"), "Bearer secret");
    EXPECT_FALSE(received.back().headers.has("x-api-key"));
}

TEST_F(ModelGateway, FollowsACredentialThatIsRenewed)
{
    std::string current;
    auto const token = gateway.issue("run-1", "openai", "first", 2h, 9, [&] { return current; }).value();
    for (std::string const now : { "renewed", "renewed again", "" }) {
        current = now;
        send("openai/v1/responses", bearer(token));
        EXPECT_EQ(received.back().headers.get("Authorization"), "Bearer " + (now.empty() ? "first" : now));
    }
}

TEST_F(ModelGateway, RefusesOtherCallers)
{
    auto const token = gateway.issue("run-1", "anthropic", "secret", 2h, 9).value();
    std::string const missing = "404 404 page not found\n";
    std::string const unauthorised = "401 unauthorised model gateway request\n";
    for (auto const& [path, presented, expected] : std::initializer_list<std::array<std::string, 3>> {
             { "anthropic", token, missing },
             { "anthropic/", token, missing },
             { "unknown/v1/messages", token, missing },
             { "openai/v1/responses", token, unauthorised },
             { "anthropic/v1/messages", "zvg_forged", unauthorised },
             { "anthropic/v1/messages", "", unauthorised },
             // What the user's credential allows besides the models.
             { "anthropic/api/oauth/claude_cli/create_api_key", token, missing },
             { "anthropic/v1/", token, missing },
             { "anthropic/v1/%2E%2E%2Fapi/keys", token, "301 " },
             { "openrouter/v1/messages", token, missing },
             { "openrouter/api/v1/chat/completions", token, unauthorised },
         }) {
        auto const answer = send(path, bearer(presented));
        EXPECT_EQ(fmt::format("{} {}", answer.status, answer.body), expected) << path;
    }
    // Newer versions of libcurl send this one as "anthropic/api/keys".
    EXPECT_THAT(send("anthropic/v1/%2e%2e/api/keys", bearer(token)).status, AnyOf(301, 404));
    EXPECT_TRUE(received.empty());
}

TEST_F(ModelGateway, StreamsInBothDirections)
{
    std::mutex mutex;
    std::condition_variable_any changed;
    int seen = 0; // pieces of the response that the tool has got
    respond = [&](http::Request&, http::Reply& reply) {
        reply.headers.set("Content-Type", "text/event-stream");
        EXPECT_TRUE(reply.begin(529));
        for (int sent = 0; sent < 3; ++sent) { // waits for each piece to arrive
            EXPECT_TRUE(reply.write("data: x\n\n"));
            std::unique_lock lock(mutex);
            EXPECT_TRUE(changed.wait_for(lock, 20s, [&] { return seen > sent; }));
        }
        reply.abort();
    };
    auto const token = gateway.issue("run-1", "openai", "secret", 2h, 9).value();
    int status = 0;
    int pieces = 3;
    auto const outcome = http::send(forever,
        { .method = "POST",
            .url = daemon.url("/internal/model-gateway/openai/v1/responses"),
            .headers = bearer(token),
            .bodyStream = http::BodyStream { .size = std::nullopt,
                .next = [&]() -> Result<std::string> { return pieces-- > 0 ? "piece " : ""; } },
            .redirects = 0,
            .onHeaders = [&](http::ClientResponse const& head) { status = head.status; },
            .onBody = [&](std::string_view piece) -> Result<> {
                std::lock_guard lock(mutex);
                seen += int(piece.size() / 9);
                changed.notify_all();
                return {};
            },
            .onBodyOfErrors = true });
    EXPECT_FALSE(outcome) << "the tool must see that the response is incomplete";
    EXPECT_EQ(status, 529);
    std::lock_guard lock(mutex); // after the handler, which uses it last
    EXPECT_EQ(seen, 3);
    EXPECT_EQ(received.at(0).body, "piece piece piece ");
}

TEST_F(ModelGateway, ReportsAnUnreachableProvider)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "requires root";
    // A local model's server has exited, and another user listens on its port.
    testing::ForeignServer foreign("answer");
    for (int const port : { 1, foreign.port() }) {
        modelCredentialGateway unreachable { { { "openai", fmt::format("http://127.0.0.1:{}", port) } }, clock };
        auto const token = unreachable.issue("run-1", "openai", "secret", 2h, 9).value();
        api::RouteTable table;
        unreachable.registerRoutes(table);
        http::Request request("POST", "/internal/model-gateway/openai/v1/responses", "{}");
        request.headers = bearer(token);
        http::RecordedReply reply;
        table.serve(request, reply);
        EXPECT_EQ(reply.status(), 502);
        EXPECT_EQ(reply.body, "provider request failed\n");
    }
    EXPECT_THAT(foreign.requests.take(), ::testing::IsEmpty());
}

} // namespace
} // namespace zelvik::gateway
