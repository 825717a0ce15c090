/*
 * Tests post_loopback_raw() over real loopback connections. exchange() plays a server that answers
 * one request with given bytes, and returns what the server received along with what the client
 * made of the reply. The connection errors are provoked without it, by a closed port, an invalid
 * URL and a listener that doesn't answer.
 */
#include "lib/bridge/loopback_client.h"

#include "base/text.h"
#include "platform/socket.h"

#include <future>
#include <gmock/gmock.h>

namespace zelvik {
namespace {

using ::testing::StartsWith;

// Accepts one request and responds with the given raw bytes.
std::pair<std::string, Result<json::Value>> exchange(std::string_view reply, std::string const& path = "/sync")
{
    auto listener = Listener::open(0).value();
    // Needs its own thread, since post_loopback_raw() blocks until the reply has arrived.
    auto request = std::async(std::launch::async, [&] {
        auto connection = listener.accept().value();
        std::string received;
        char buffer[4096];
        // The body {"b":1} contains the request's only brace of this kind, so it marks the end. A
        // path with one could end the loop early.
        while (!received.ends_with("}"))
            received.append(buffer, connection.read(buffer, sizeof buffer).value());
        EXPECT_TRUE(connection.write({ reply }));
        connection.finish(std::chrono::seconds(1));
        return received;
    });
    auto const port = static_cast<std::uint16_t>(listener.port());
    auto response = post_loopback_raw(Context::background(), bridge_url(port, path), json::Object { { "b", 1 } });
    // get() waits for the server thread. The system picks a different port each time, so a fixed
    // word replaces it for comparison.
    return { text::replaceAll(request.get(), std::to_string(port), "PORT"), std::move(response) };
}

TEST(PostLoopbackRaw, SendsNothingButTheBody)
{
    auto const [request, response] = exchange("HTTP/1.1 500 Sorry\r\nX: y\r\n\r\n {\"ok\":false}\n", "/sync?all=1#top");
    EXPECT_EQ(request,
        "POST /sync HTTP/1.1\r\nHost: 127.0.0.1:PORT\r\nContent-Type: application/json\r\nContent-Length: 7\r\n"
        "Connection: close\r\n\r\n{\"b\":1}");
    EXPECT_EQ(json::encode(response.value()), R"({"ok":false})");
}

TEST(PostLoopbackRaw, ReportsMalformedResponses)
{
    struct Case {
        std::string_view reply;
        std::string error;
    };
    // The last reply has a proper head but fails as "read", because the encoding is checked before
    // the head is split off.
    for (auto const& [reply, error] : std::initializer_list<Case> {
             { "", "no body separator" },
             { "HTTP/1.1 200 OK\n\n{}", "no body separator" },
             { "HTTP/1.1 200 OK\r\n\r\n", "parse response: " },
             { "HTTP/1.1 200 OK\r\n\r\n{} {}", "parse response: " },
             { "HTTP/1.1 200 OK\r\n\r\n\"\xFF\"", "read: invalid UTF-8" },
         })
        EXPECT_THAT(exchange(reply).second.error().text(), StartsWith(error)) << reply;
}

TEST(PostLoopbackRaw, ReportsConnectionErrors)
{
    auto const post_error = [](Context const& context, std::string const& url) {
        return post_loopback_raw(context, url, json::Object()).error().text();
    };
    // The listener is destroyed at the end of this statement, so nothing listens on the port any
    // more.
    auto const free_port = static_cast<std::uint16_t>(Listener::open(0).value().port());
    EXPECT_THAT(post_error(Context::background(), bridge_url(free_port, "/")), StartsWith("connect: "));
    EXPECT_THAT(post_error(Context::background(), "http://127.0.0.1:x/"), StartsWith("url: "));

    // Never accepts, yet the system completes the connection and buffers the small request, so the
    // client gets as far as reading. The 20 ms of the context then end the wait before the idle
    // timeout of 3 s.
    auto const silent = Listener::open(0).value();
    auto const short_timeout = Context::background().withTimeout(std::chrono::milliseconds(20));
    EXPECT_THAT(
        post_error(short_timeout, bridge_url(static_cast<std::uint16_t>(silent.port()), "/")), StartsWith("read: "));
}

} // namespace
} // namespace zelvik
