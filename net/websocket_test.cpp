/*
 * Tests the frame encoding by itself, then the client and the server against each other over
 * loopback, and at last the rules for origins, errors and foreign users. TestServer runs a handler
 * for each accepted socket on the server's side while the test acts as the client.
 * afterHandshake() bypasses the client and writes raw bytes, since connectWebSocket() offers no
 * way to send broken frames. Promises carry results from a handler back to the test; they are
 * declared before the server so that they outlive its threads.
 */
#include "net/websocket.h"

#include "base/log.h"
#include "net/http_server.h"
#include "net/websocket_frame.h"
#include "platform/socket.h"
#include "testing/foreign_server.h"

#include <future>
#include <gtest/gtest.h>
#include <thread>

namespace zelvik::http {
namespace {

using namespace std::chrono_literals;

// Each call starts a new limit of 20 seconds, so a lost message fails the test instead of blocking
// it forever.
Context soon()
{
    return Context::background().withTimeout(20s);
}

// A server that accepts every WebSocket and hands it to the function.
struct TestServer {
    explicit TestServer(std::function<void(WebSocket&, Context const&)> handler, WebSocketOptions options = {})
        : server(*Server::listen(
            0,
            [=](Request& request, Reply& reply) {
                // The socket is destroyed when the handler returns, so a handler must not return
                // while it still needs the connection. After a refused handshake the handler isn't
                // called.
                if (auto socket = acceptWebSocket(request, reply, { "app.example", "*.wiki.example:8000" }, options))
                    handler(**socket, request.context);
            },
            silentLog()))
        , thread([this] { EXPECT_TRUE(server->serve()); })
    {
    }
    ~TestServer()
    {
        // Must come before the join, because the thread runs serve() until the server is shut
        // down. Without the join, the destructor of a running std::thread would end the process.
        server->shutdown(0s);
        thread.join();
    }

    std::string url() const { return fmt::format("ws://127.0.0.1:{}/talk?pin=secret", server->port()); }

    // Declared before the thread, which uses it as soon as it starts.
    std::unique_ptr<Server> server;
    std::thread thread;
};

void echo(WebSocket& socket, Context const& context)
{
    // Ends at the first error of receive(), which includes a normal close.
    while (auto const message = socket.receive(context))
        (void)(message->binary ? socket.sendBinary(message->data) : socket.sendText(message->data));
}

TEST(WebSocketFrame, HasTheShortestHeaderForItsLength)
{
    // The sizes lie on both sides of each limit: 125 still fits the second byte, 126 to 65535 take
    // two more bytes, and 65536 takes eight. The headers are given with their length because they
    // contain zero bytes, at which a plain literal would end.
    for (auto const& [size, header] : std::initializer_list<std::pair<std::size_t, std::string>> {
             { 0, { "\x82\x00", 2 } },
             { 125, { "\x82\x7D", 2 } },
             { 126, { "\x82\x7E\x00\x7E", 4 } },
             { 65535, { "\x82\x7E\xFF\xFF", 4 } },
             { 65536, { "\x82\x7F\x00\x00\x00\x00\x00\x01\x00\x00", 10 } },
         }) {
        auto const frame = encodeFrame(Opcode::Binary, std::string(size, 'x'));
        EXPECT_EQ(frame.substr(0, frame.size() - size), header);
        // A header cut off at any point must count as incomplete, not as an error.
        for (std::size_t cut = 0; cut < header.size(); ++cut)
            EXPECT_FALSE(*parseFrame(std::string_view(frame).substr(0, cut)));
        auto const parsed = **parseFrame(frame);
        EXPECT_EQ(parsed.length, size);
        EXPECT_EQ(parsed.headerSize, header.size());
    }
    // The standard's own example.
    EXPECT_EQ(encodeFrame(Opcode::Text, "Hello", MaskingKey { '\x37', '\xfa', '\x21', '\x3d' }),
        "\x81\x85\x37\xfa\x21\x3d\x7f\x9f\x4d\x51\x58");
}

TEST(WebSocket, CarriesMessagesBothWays)
{
    TestServer const running(echo);
    auto const socket = *connectWebSocket(soon(), running.url());
    // These sizes use each of the three length fields. The last one equals the default
    // messageLimit, so it is the longest message that still passes.
    for (std::size_t const size : { 0, 1, 125, 126, 70'000, 1 << 20 }) {
        std::string const text(size, 'x');
        EXPECT_TRUE(socket->sendText(text));
        auto const reply = socket->receive(soon());
        ASSERT_TRUE(reply) << reply.error().text();
        EXPECT_TRUE(!reply->binary && reply->data == text) << size;
    }
    // This byte is no valid UTF-8, so it can travel in a binary message but not in a text.
    EXPECT_TRUE(socket->sendBinary("\xFF"));
    EXPECT_TRUE(socket->receive(soon())->binary);

    // Nothing is on its way, so the wait must run out. The two lines after it show that a timeout
    // leaves the connection usable.
    EXPECT_TRUE(socket->receive(Context::background().withTimeout(1ms)).error().is(Cause::DeadlineExceeded));
    EXPECT_TRUE(socket->sendText("after a pause"));
    EXPECT_EQ(socket->receive(soon())->data, "after a pause");

    socket->close(1000, "done");
    // The echo server answers the close frame, and its code comes back as the error of receive().
    EXPECT_EQ(socket->receive(soon()).error().code(), 1000);
    EXPECT_TRUE(socket->sendText("late").error().is(Cause::Closed));
}

TEST(WebSocket, ReportsThePeersCloseCode)
{
    std::promise<Error> seen;
    TestServer const running([&](WebSocket& socket, Context const& context) {
        // The handler runs once for each of two connections. The first sends "end" and is closed
        // with 1000; the second sends nothing, so its error is the one that fulfils the promise. A
        // promise can be fulfilled once only.
        auto const message = socket.receive(context);
        if (message)
            return socket.close(1000, "ended");
        seen.set_value(message.error());
    });
    auto const closed = *connectWebSocket(soon(), running.url());
    EXPECT_TRUE(closed->sendText("end"));
    auto const error = closed->receive(soon()).error();
    EXPECT_TRUE(error.is(Cause::Closed));
    EXPECT_EQ(error.text(), "the peer closed with 1000 \"ended\"");

    (*connectWebSocket(soon(), running.url())).reset();
    // The second client was destroyed without a call of close(), and the server must still report
    // the connection as closed.
    auto const left = seen.get_future().get();
    EXPECT_TRUE(left.is(Cause::Closed)) << left.text();
}

// Sends raw frames, including invalid ones.
std::string afterHandshake(int port, std::string const& frames)
{
    auto const limit = soon();
    auto socket = *Socket::connect(limit, "127.0.0.1", port);
    // The frames go out together with the handshake, so the server may receive both in one read
    // and must not lose what follows the head. The headers also check that a token is found in a
    // list and that its case doesn't matter.
    EXPECT_TRUE(socket.write({ "GET / HTTP/1.1\r\nHost: x\r\nConnection: keep-alive, Upgrade\r\nUpgrade: WebSocket\r\n"
                               "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n",
        frames }));
    // Tells the server that nothing follows, so that it finishes even where the frames hold no
    // close.
    socket.shutdownWrite();
    std::string received;
    char bytes[4096];
    // Zero stands for the end of the stream as well as for an error, and both end the loop.
    while (auto const count = socket.read(bytes, sizeof bytes, limit).value_or(0))
        received.append(bytes, count);
    // RFC 6455 uses this pair of key and answer as its example.
    std::string_view const accepted
        = "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
          "Sec-WebSocket-Accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=\r\n\r\n";
    EXPECT_TRUE(received.starts_with(accepted)) << received;
    // If the answer is shorter than expected, min() keeps substr() from throwing, and the test
    // reports the failure above instead.
    return received.substr(std::min(accepted.size(), received.size()));
}

TEST(WebSocket, HandlesControlAndInvalidFrames)
{
    // A limit of 10 bytes lets a message of 11 be too long.
    TestServer const running(echo, { .messageLimit = 10 });
    MaskingKey const key { 1, 2, 3, 4 };
    auto const masked = [&](Opcode opcode, std::string_view payload, bool last = true) {
        auto frame = encodeFrame(opcode, payload, key);
        // Clears the top bit of the first byte, which marks the last frame of a message: 0x81
        // becomes 0x01.
        if (!last)
            frame[0] &= 0x7F;
        return frame;
    };
    // Has no key, as frames from the server are unmasked. The same frame sent by the client is the
    // case "no mask".
    auto const text = [](std::string_view payload) { return encodeFrame(Opcode::Text, payload); };
    auto const close = [](int code, std::string_view reason = "") {
        // The payload starts with the code in two bytes, high byte first: 1000 becomes 03 E8.
        return encodeFrame(
            Opcode::Close, std::string { static_cast<char>(code >> 8), static_cast<char>(code) } + std::string(reason));
    };
    auto const closing = [&](std::string_view payload) { return masked(Opcode::Close, payload); };
    // The bytes in `received` are compared with the whole answer after the handshake, so an extra
    // frame from the server fails the case as well.
    struct Case {
        char const* what;
        std::string sent;
        std::string received;
    };
    // The parts "123456" and "78901" are each within the limit but make 11 bytes together. The
    // frame with the huge length has a complete header of 14 bytes and no payload, so it must be
    // refused by its header. In 0xC1 the bit 0x40 is reserved. The code 03 ED is 1005, which
    // stands for a missing code and may not be sent. "bye" is a literal of its own because its "b"
    // would otherwise count as a digit of the escape before it.
    for (auto const& [what, sent, received] : std::initializer_list<Case> {
             { "a message in parts, with a ping between them",
                 masked(Opcode::Text, "a", false) + masked(Opcode::Ping, "?") + masked(Opcode::Continuation, "b"),
                 encodeFrame(Opcode::Pong, "?") + text("ab") },
             { "a character split between two parts",
                 masked(Opcode::Text, "\xC3", false) + masked(Opcode::Continuation, "\xA9"), text("\xC3\xA9") },
             { "an unsolicited pong", masked(Opcode::Pong, "") + masked(Opcode::Text, "a"), text("a") },
             { "an end without a close", masked(Opcode::Text, "a") + "\x81", text("a") },
             { "a close",
                 closing("\x03\xE8"
                         "bye")
                     + masked(Opcode::Text, "late"),
                 close(1000) },
             { "a close without a code", closing(""), encodeFrame(Opcode::Close, "") },
             { "a close of one byte", closing("\x03"), close(1002) },
             { "a close with a code that is never sent", closing("\x03\xED"), close(1002) },
             { "a close with a broken reason", closing("\x03\xE8\xFF"), close(1007) },
             { "invalid text", masked(Opcode::Text, "\xFF"), close(1007, "the text is no valid UTF-8") },
             { "a long message", masked(Opcode::Text, "12345678901"), close(1009, "the message is too long") },
             { "a message that grows long",
                 masked(Opcode::Text, "123456", false) + masked(Opcode::Continuation, "78901"),
                 close(1009, "the message is too long") },
             { "a length that no memory holds", std::string("\x82\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF....", 14),
                 close(1009, "the message is too long") },
             { "no mask", text("a"), close(1002, "only a client masks its frames") },
             { "a later part first", masked(Opcode::Continuation, "a"),
                 close(1002, "the parts of the message are out of order") },
             { "a message within a message", masked(Opcode::Text, "a", false) + masked(Opcode::Text, "b"),
                 close(1002, "the parts of the message are out of order") },
             { "a ping in parts", masked(Opcode::Ping, "", false), close(1002, "malformed control frame") },
             { "a long ping", masked(Opcode::Ping, std::string(126, 'x')), close(1002, "malformed control frame") },
             { "an unknown kind", masked(Opcode(3), ""), close(1002, "unknown kind of frame") },
             { "a reserved bit", std::string("\xC1\x80....", 6), close(1002, "unknown kind of frame") },
         })
        EXPECT_EQ(afterHandshake(running.server->port(), sent), received) << what;
}

TEST(WebSocket, WakesAReaderWhenItsContextEnds)
{
    std::promise<void> ended;
    TestServer const running([&](WebSocket& socket, Context const& context) {
        // Declared before the thread that uses it; the jthread is joined first when the handler
        // returns.
        Cancellation cancellation(context);
        std::jthread canceller([&] { cancellation.cancel(); });
        // The cancellation may come before receive() starts or while it waits, and both must give
        // the same error.
        EXPECT_TRUE(socket.receive(cancellation.context()).error().is(Cause::Cancelled));
        // Ending a wait must not harm the connection, so sending still works.
        EXPECT_TRUE(socket.sendText("still here"));
        ended.set_value();
    });
    auto const socket = *connectWebSocket(soon(), running.url());
    // By now the message has been sent, so receive() below finds it even if the handler has
    // returned.
    ended.get_future().wait();
    EXPECT_EQ(socket->receive(soon())->data, "still here");
}

TEST(WebSocket, TimesOutWhenThePeerDoesNotRead)
{
    std::promise<Error> failed;
    TestServer const running(
        [&](WebSocket& socket, Context const&) {
            // The client never reads, so these messages fill the buffers of both sockets until a
            // send has to wait for longer than 20 ms.
            std::string const much(1 << 20, 'x');
            for (;;) {
                // The loop has no other end than a failed send.
                if (auto const sent = socket.sendBinary(much); !sent)
                    return failed.set_value(sent.error());
            }
        },
        { .sendTimeout = 20ms });
    // Must stay alive until the error arrives: if the client disconnected, the send would fail for
    // another reason than the timeout.
    auto const socket = *connectWebSocket(soon(), running.url());
    EXPECT_TRUE(failed.get_future().get().is(Cause::DeadlineExceeded));
}

TEST(WebSocket, RefusesForeignOrigins)
{
    struct Case {
        char const* origin;
        int status;
    };
    for (auto const& [origin, status] : std::initializer_list<Case> {
             { "", 200 },
             { "http://127.0.0.1:1", 200 }, // the request's own host
             { "HTTPS://App.Example", 200 },
             { "https://team.wiki.example:8000", 200 },
             { "https://app.example:8000", 403 },
             { "https://app.example.evil", 403 },
             { "https://evil/app.example", 403 },
             { "https://wiki.example:8000", 403 },
             { "null", 403 },
         }) {
        Request request("GET", "/");
        for (auto const& [name, value] :
            std::initializer_list<std::pair<char const*, char const*>> { { "Host", "127.0.0.1:1" },
                { "Connection", "Upgrade" }, { "Upgrade", "websocket" }, { "Sec-WebSocket-Version", "13" },
                { "Sec-WebSocket-Key", "dGhlIHNhbXBsZSBub25jZQ==" }, { "Origin", origin } })
            request.headers.add(name, value);
        RecordedReply reply; // has no connection, so an accepted request fails after all checks, without a response
        EXPECT_FALSE(acceptWebSocket(request, reply, { "app.example", "*.wiki.example:8000" }));
        // The call above fails in either case, so the reply tells them apart: a refusal has
        // started it, while a request that passed the checks has left it untouched.
        EXPECT_EQ(reply.started() ? reply.status() : 200, status) << origin;
    }
    // Without any headers the request isn't an upgrade, and the answer must name the protocol that
    // it should ask for.
    Request request("GET", "/");
    RecordedReply reply;
    EXPECT_EQ(acceptWebSocket(request, reply, {}).error().code(), 426);
    EXPECT_EQ(reply.headers.get("Upgrade"), "websocket");
}

TEST(WebSocket, KeepsItsUrlOutOfErrors)
{
    auto const server = *Server::listen(
        0, [](Request&, Reply& reply) { writePlainError(reply, 403, "no"); }, silentLog());
    std::jthread serving([&] { EXPECT_TRUE(server->serve()); });
    int const port = server->port();
    // The server refuses the handshake, so the error is built from the status alone and not from
    // the address or the server's own text.
    auto const refused = connectWebSocket(soon(), fmt::format("ws://127.0.0.1:{}/?pin=secret", port)).error();
    EXPECT_TRUE(refused.is(Cause::HttpStatus));
    EXPECT_EQ(refused.text(), "the server answered 403 Forbidden");
    // After this nothing serves the port, so the first address below fails when it connects.
    server->shutdown(0s);
    // The other three fail earlier, while the address is parsed: by the scheme, by a port above
    // 65535 and by the line break.
    for (auto const& url : { fmt::format("ws://localhost:{}/?pin=secret", port), std::string("http://secret"),
             std::string("ws://127.0.0.1:99999/secret"), std::string("ws://127.0.0.1/secret\r\nX: y") }) {
        auto const error = connectWebSocket(soon(), url).error().text();
        EXPECT_EQ(error.find("secret"), std::string::npos) << error;
    }
}

TEST(WebSocket, ConnectsToNoServerOfAnotherUser)
{
    // Running a server as another user takes root's rights.
    if (geteuid() != 0)
        GTEST_SKIP() << "requires root";
    testing::ForeignServer foreign("");
    auto const refused = connectWebSocket(soon(), fmt::format("ws://127.0.0.1:{}/?pin=secret", foreign.port()));
    EXPECT_EQ(refused.error().text(), "the server is user 54321");
    // The client must hang up before it sends the request, otherwise the pin in the address would
    // have reached the foreign server.
    EXPECT_TRUE(foreign.requests.take().empty());
}

} // namespace
} // namespace zelvik::http
