/*
 * Runs servers on free local ports or a Unix socket and talks to them in raw bytes, which makes
 * framing, order and closing visible. TestServer calls serve() on its own thread and stops it in
 * its destructor. Client keeps what it received beyond the requested text, so successive
 * readThrough() calls walk through the responses in order. Where timing matters, handlers and
 * tests wait for each other through promises and atomics instead of relying on sleeps alone. The
 * ServedConnection tests do without a Server and serve one connection at a time with short
 * timeouts.
 */
#include "net/http_server.h"

#include "base/log.h"
#include "net/http_connection.h"
#include "testing/other_user.h"
#include "testing/temporary_home.h"

#include <atomic>
#include <future>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/un.h>
#include <thread>

namespace zelvik::http {
namespace {

using namespace std::chrono_literals;

// A client that sends and reads raw bytes.
class Client {
public:
    explicit Client(int port)
        : socket_(Socket::connect(limit_, "127.0.0.1", port).value())
    {
    }

    // For sockets that were connected in another way, such as to a Unix socket or as another user.
    explicit Client(Socket socket)
        : socket_(std::move(socket))
    {
    }

    // Returns the client, so that a test can send and read in one expression.
    Client& send(std::string_view bytes)
    {
        EXPECT_TRUE(socket_.write({ bytes }));
        return *this;
    }

    // Reads up to and including the given text, or to the end of the connection.
    std::string readThrough(std::string_view end)
    {
        for (;;) {
            if (auto const at = received_.find(end); at != std::string::npos) {
                auto const text = received_.substr(0, at + end.size());
                // What follows the text stays for the next call, since one read can bring several
                // responses.
                received_.erase(0, text.size());
                return text;
            }
            char bytes[4096];
            auto const count = socket_.read(bytes, sizeof bytes, limit_);
            EXPECT_TRUE(count) << count.error().text() << " after " << received_;
            // A failed read is reported above and then treated like the end of the connection, so
            // the loop can't go on forever.
            if (count.value_or(0) == 0)
                return std::exchange(received_, "");
            received_.append(bytes, *count);
        }
    }

    std::string readAll() { return readThrough("\x01 never sent"); }
    Socket& socket() { return socket_; }

private:
    // Declared before socket_, because members are initialised in this order and the first
    // constructor connects with it.
    Context limit_ = Context::background().withTimeout(20s);
    Socket socket_;
    std::string received_;
};

// Connections log from their own threads while the test reads, hence the lock and the copy that
// text() returns.
struct RecordingLog final : Log {
    void write(std::string_view message) override
    {
        std::lock_guard lock(mutex);
        lines += std::string(message) + "\n";
    }
    std::string text()
    {
        std::lock_guard lock(mutex);
        return lines;
    }
    std::mutex mutex;
    std::string lines;
};

// A server that runs as long as the test.
struct TestServer {
    // The members are declared in the order in which they need each other: the log for the server,
    // the server for the thread. The server listens before the thread starts, so clients can
    // connect right away.
    explicit TestServer(Handler handler, Peers peers = Peers::AnyUser)
        : server(*Server::listen(0, std::move(handler), log, peers))
        , thread([this] { EXPECT_TRUE(server->serve()); })
    {
    }
    ~TestServer()
    {
        // Ends serve(); without it, the join would wait forever.
        server->shutdown(0s);
        thread.join();
    }

    // Reads until the server closes the connection. The request must bring that about, for example
    // with "Connection: close", HTTP/1.0 or an error.
    std::string roundTrip(std::string_view request) { return Client(server->port()).send(request).readAll(); }

    RecordingLog log;
    std::unique_ptr<Server> server;
    std::thread thread;
};

// Each header must bring its own line break; the empty line after them is added here.
std::string get(std::string_view path, std::string_view headers = "")
{
    return fmt::format("GET {} HTTP/1.1\r\nHost: x\r\n{}\r\n", path, headers);
}

// Replies with what the server understood. Without a body the reply ends in a space, as in "GET /2
// ", which many tests look for.
void echo(Request& request, Reply& reply)
{
    auto const body = request.body(100'000);
    // Keeps the status that the body's error carries, such as 413 for one over the limit, and uses
    // 400 for the others.
    if (!body)
        return writePlainError(
            reply, body.error().is(Cause::HttpStatus) ? body.error().code() : 400, body.error().text());
    reply.send(200, request.method + " " + request.path + " " + *body);
}

TEST(Server, FramesResponsesByMethodAndVersion)
{
    TestServer running([](Request& request, Reply& reply) {
        // The two characters of the line break come out as two spaces, so the value can't start a
        // header of its own.
        reply.headers.set("X-Injected", "a\r\nEvil: yes");
        // This length must not reach the client, because the server works out its own.
        reply.headers.set("Content-Length", "999");
        if (request.path == "/empty")
            return reply.send(204, "dropped");
        if (request.path != "/stream")
            return reply.send(200, "hello");
        // For HEAD the writes fail, which tells the handler that nobody will get the body.
        EXPECT_EQ(reply.write("one").has_value(), request.method == "GET");
        // An empty chunk would mark the end of the stream, so this write must leave no trace in
        // the expected reply.
        EXPECT_EQ(reply.write("").has_value(), request.method == "GET");
        EXPECT_EQ(reply.write("twotwotwotwotwotwo").has_value(), request.method == "GET");
    });
    std::string const start = "HTTP/1.1 200 OK\r\nX-Injected: a  Evil: yes\r\nConnection: close\r\n";
    struct Case {
        std::string request;
        std::string reply;
    };
    // In the chunked reply, six times "two" is 18 bytes, so the size line says 12 in hexadecimal.
    // An HTTP/1.0 client gets the same bytes without chunks, and the end of the connection marks
    // their end.
    for (auto const& [request, reply] : std::initializer_list<Case> {
             { get("/", "Connection: close\r\n"), start + "Content-Length: 5\r\n\r\nhello" },
             { "GET / HTTP/1.0\r\n\r\n", start + "Content-Length: 5\r\n\r\nhello" },
             { "HEAD / HTTP/1.0\r\n\r\n", start + "Content-Length: 5\r\n\r\n" },
             { "GET /empty HTTP/1.0\r\n\r\n",
                 "HTTP/1.1 204 No Content\r\nX-Injected: a  Evil: yes\r\nConnection: close\r\n\r\n" },
             { get("/stream", "Connection: close\r\n"),
                 start + "Transfer-Encoding: chunked\r\n\r\n3\r\none\r\n12\r\ntwotwotwotwotwotwo\r\n0\r\n\r\n" },
             { "GET /stream HTTP/1.0\r\n\r\n", start + "\r\nonetwotwotwotwotwotwo" },
             { "HEAD /stream HTTP/1.1\r\nHost: x\r\nConnection: close\r\n\r\n",
                 start + "Transfer-Encoding: chunked\r\n\r\n" },
         })
        EXPECT_EQ(running.roundTrip(request), reply) << request;
}

TEST(Server, RefusesOtherUsersWhenAskedTo)
{
    // Connecting as another user needs root.
    if (geteuid() != 0)
        GTEST_SKIP() << "requires root";
    TestServer open(echo);
    TestServer restricted(echo, Peers::SameUser);
    auto const getAs = [](TestServer& running, uid_t user) {
        Client client(testing::connectAs(user, running.server->port()).value());
        // Two requests at once: a reply that ends with the second shows that the connection
        // survived the first.
        return client.send(get("/1") + get("/2", "Connection: close\r\n")).readAll();
    };
    EXPECT_TRUE(getAs(open, testing::otherUser).ends_with("GET /2 "));
    EXPECT_TRUE(getAs(restricted, 0).ends_with("GET /2 "));
    // Refused twice, while the log below must hold a single line.
    for (int attempt = 0; attempt < 2; ++attempt) {
        auto const response = getAs(restricted, testing::otherUser);
        EXPECT_TRUE(response.starts_with("HTTP/1.1 403 Forbidden\r\n")) << response;
        EXPECT_TRUE(response.ends_with("\r\n\r\nforbidden\n")) << response;
    }
    EXPECT_EQ(restricted.log.text(), "refused a connection: the peer is user 54321\n");
}

// Thousands of open connections would leave no descriptors for the user's own.
TEST(Server, HoldsNoConnectionsOfOtherUsers)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "requires root";
    TestServer running(echo, Peers::SameUser);
    std::vector<std::unique_ptr<Client>> idle;
    // More than the 16 refused sockets that the server keeps open, so the first one is closed by
    // then.
    for (int i = 0; i < 40; ++i) {
        auto socket = testing::connectAs(testing::otherUser, running.server->port()).value();
        idle.push_back(std::make_unique<Client>(std::move(socket)));
        EXPECT_TRUE(idle.back()->readAll().ends_with("forbidden\n")) << "without a request";
    }
    bool isOpen = true;
    // The first write after the server has closed can still succeed, because the reset comes back
    // later. Hence the repetition.
    for (auto const timeout = Context::background().withTimeout(20s); isOpen && timeout.sleep(1ms);)
        isOpen = idle.front()->socket().write({ "x" }).has_value();
    EXPECT_FALSE(isOpen);
}

TEST(Server, ListensOnAUnixSocket)
{
    testing::TemporaryHome const home;
    Path const path = home / "http.sock";
    RecordingLog log;
    auto const server = Server::listen(path, echo, log).value();
    std::thread serving([&] { EXPECT_TRUE(server->serve()); });
    EXPECT_FALSE(Server::listen(path, echo, log)) << "the socket is in use";
    // With this name the path is longer than the address structure can hold.
    EXPECT_FALSE(Server::listen(home / std::string(120, 'x'), echo, log)) << "the system allows no such path";

    auto const connect = [&] {
        sockaddr_un address { .sun_family = AF_UNIX, .sun_path = {} };
        // The copy adds no terminator; the array was filled with zeros beforehand.
        path.native().copy(address.sun_path, sizeof address.sun_path);
        Socket client(socket(AF_UNIX, SOCK_STREAM, 0));
        bool const connected
            = ::connect(client.descriptor(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
        // Reports success along with the socket, because the last check expects the connection to
        // fail.
        return std::pair(std::move(client), connected);
    };
    EXPECT_TRUE(Client(connect().first).send(get("/here", "Connection: close\r\n")).readAll().ends_with("GET /here "));

    // A container can't use up the descriptors of this process.
    std::vector<std::unique_ptr<Client>> idle;
    // Exactly as many as the server accepts at a time on a Unix socket.
    for (int i = 0; i < 64; ++i)
        idle.push_back(std::make_unique<Client>(connect().first));
    // A reply proves that the connection was accepted and registered, so all 64 places are taken
    // when the next client comes.
    for (auto const& client : idle)
        EXPECT_TRUE(client->send(get("/first")).readThrough("GET /first ").ends_with("GET /first "));
    Client waiting(connect().first);
    char byte = 0;
    // The system completes the connection and takes the request, but the server hasn't accepted
    // it, so no byte comes back.
    EXPECT_FALSE(waiting.send(get("/next")).socket().read(&byte, 1, Context::background().withTimeout(50ms)));
    // Closing one client ends its connection's thread, which makes room for the waiting one.
    idle.pop_back();
    EXPECT_TRUE(waiting.readThrough("GET /next ").ends_with("GET /next "));

    server->shutdown(0s);
    serving.join();
    EXPECT_FALSE(connect().second);
}

TEST(Server, ShowsTheClientThatAStreamIsIncomplete)
{
    TestServer running([](Request&, Reply& reply) {
        EXPECT_TRUE(reply.write("half"));
        reply.abort();
    });
    // The request doesn't ask for the connection to be closed, so the abort has to do that too, or
    // the read would not end.
    EXPECT_TRUE(running.roundTrip(get("/")).ends_with("\r\n4\r\nhalf\r\n")) << "without the last chunk";
}

TEST(Server, ServesManyRequestsOnOneConnection)
{
    TestServer running(echo);
    Client client(running.server->port());
    // Sent in one go, so the server must keep what follows one request for the next. The
    // additional line break after the first must not count as a request.
    client.send(
        get("/1") + "\r\n" + get("/2") + "POST /3 HTTP/1.1\r\nHost: x\r\nContent-Length: 3\r\n\r\nabc" + get("/4"));
    for (auto const* const expected : { "GET /1 ", "GET /2 ", "POST /3 abc", "GET /4 " })
        EXPECT_TRUE(client.readThrough(expected).starts_with("HTTP/1.1 200 OK\r\nContent-Length:")) << expected;

    // A line break between two requests is skipped even if it arrives in two parts.
    client.send(get("/5") + "\r").readThrough("GET /5 ");
    EXPECT_TRUE(client.send("\n" + get("/6")).readThrough("GET /6 ").starts_with("HTTP/1.1 200 OK\r\n"));

    // The cuts fall within the path and within a header's name, so the parser has to wait for the
    // rest.
    client.send("GET /slo").send("wly HTTP/1.1\r\nHo").send("st: x\r\nConnection: close\r\n\r\n");
    EXPECT_TRUE(client.readAll().ends_with("GET /slowly "));
}

TEST(Server, ReadsChunkedAndFixedLengthBodies)
{
    TestServer running(echo);
    // The body is sent as it stands, so each case writes its own sizes and line breaks.
    auto const chunked = [&](std::string_view body) {
        return running.roundTrip(fmt::format(
            "POST / HTTP/1.1\r\nHost: x\r\nConnection: close\r\nTransfer-Encoding: chunked\r\n\r\n{}", body));
    };
    // The size A is hexadecimal for the ten digits. Neither the note after it nor the trailer
    // shows up in the body.
    EXPECT_TRUE(
        chunked("3\r\nabc\r\nA;note=x\r\n0123456789\r\n0\r\nTrailer: x\r\n\r\n").ends_with("POST / abc0123456789"));
    // In "3\r\nabcd", the d stands where the line break after the chunk belongs. The last size has
    // more than the 16 hexadecimal digits that fit into 64 bits.
    for (auto const* const broken : { "x\r\n", "-1\r\n", "\r\n", "3\r\nabcd\r\n0\r\n\r\n", "1 \r\na\r\n0\r\n\r\n",
             "1;\n\r\na\r\n0\r\n\r\n", "FFFFFFFFFFFFFFFFF\r\n" })
        EXPECT_TRUE(chunked(broken).starts_with("HTTP/1.1 400 ")) << broken;

    using namespace std::string_literals;
    // One byte follows, so each valid line has to mean a size of 1.
    auto const withSizeLine = [&](std::string const& line) { return chunked(line + "\r\na\r\n0\r\n\r\n"); };
    // Leading zeros, spaces around the separators and quoted values with escapes are accepted.
    for (std::string const line : { "001", "1;a", "1;a=b;c", "1 ; a = b", R"(1;a="x; \" y";b="")" })
        EXPECT_TRUE(withSizeLine(line).ends_with("POST / a")) << line;
    // The suffix s keeps the zero byte in the text; a plain literal would end there. A lone \r or
    // an unfinished extension makes the line invalid, even though it begins with a valid size.
    for (auto const& line : std::initializer_list<std::string> { "1\rjunk", "1\r\r;ABCD", "1\r", "1;a\rb", "1;a=\0"s,
             "1;a=\"\r\"", "1;a=\"\\\0\""s, "1;a=\"open", "1;a=\"b\"c", "1;", "1;a=", "1;a b", "0x1" })
        EXPECT_TRUE(withSizeLine(line).starts_with("HTTP/1.1 400 ")) << line;

    auto const withTrailer = [&](std::string const& lines) { return chunked("1\r\na\r\n0\r\n" + lines + "\r\n\r\n"); };
    EXPECT_TRUE(withTrailer("A: b c\r\nEmpty:").ends_with("POST / a"));
    // Trailers have to look like headers. A request line in their place is an error too, as is a
    // value folded onto a second line.
    for (auto const& lines : std::initializer_list<std::string> {
             "junk", "GET / HTTP/1.1", "A : b", ": b", "A: b\nC: d", "A: b\rc", "A: \0"s, "A: b\r\n folded" })
        EXPECT_TRUE(withTrailer(lines).starts_with("HTTP/1.1 400 ")) << lines;

    Client cut(running.server->port());
    // Announces 10 bytes but sends 3. Closing just the sending side leaves the client able to read
    // the error.
    cut.send("POST / HTTP/1.1\r\nHost: x\r\nContent-Length: 10\r\n\r\nabc").socket().shutdownWrite();
    EXPECT_NE(cut.readAll().find("the client left before the end of the body"), std::string::npos);
}

TEST(Server, SendsContinueOnlyWhenTheBodyIsRead)
{
    TestServer running([](Request& request, Reply& reply) {
        if (request.path == "/wanted")
            return echo(request, reply);
        reply.send(403, "");
    });
    std::string const rest = " HTTP/1.1\r\nHost: x\r\nExpect: 100-continue\r\nContent-Length: 3\r\n\r\n";
    Client wanted(running.server->port());
    // The body isn't sent yet, so this reply can't have been caused by its arrival.
    EXPECT_EQ(wanted.send("PUT /wanted" + rest).readThrough("\r\n\r\n"), "HTTP/1.1 100 Continue\r\n\r\n");
    EXPECT_NE(wanted.send("abc").readThrough("abc").find("200 OK"), std::string::npos);

    // Without a read there is no "100 Continue". The connection closes although the request didn't
    // ask for it, because BodyReader::canSkip() is false while the client still waits.
    EXPECT_EQ(running.roundTrip("PUT /unwanted" + rest),
        "HTTP/1.1 403 Forbidden\r\nConnection: close\r\nContent-Length: 0\r\n\r\n")
        << "what follows could be the body or a request";
}

TEST(Server, SendsContinueBeforeAStreamBegins)
{
    // The response is begun before the body is read, but "100 Continue" has to come first, since
    // it can't follow the head of the real response.
    TestServer running([](Request& request, Reply& reply) {
        (void)reply.begin(200);
        (void)reply.write(request.body().value_or("failed"));
    });
    Client client(running.server->port());
    client.send("PUT / HTTP/1.1\r\nHost: x\r\nExpect: 100-continue\r\nContent-Length: 3\r\n\r\n");
    EXPECT_EQ(client.readThrough("\r\n\r\n"), "HTTP/1.1 100 Continue\r\n\r\n");
    // The head arrives while the body is still unsent, so a handler can stream a reply as it
    // reads.
    EXPECT_TRUE(client.readThrough("\r\n\r\n").starts_with("HTTP/1.1 200 OK"));
    EXPECT_EQ(client.send("abc").readThrough("0\r\n\r\n"), "3\r\nabc\r\n0\r\n\r\n");
}

TEST(Server, RespondsToOversizedAndUnreadBodies)
{
    TestServer running(echo);
    // Over the 100,000 bytes that echo() accepts, and too much to skip, so the connection closes
    // and the round trip ends.
    std::string const body(3'000'000, 'x');
    EXPECT_TRUE(
        running.roundTrip(fmt::format("POST / HTTP/1.1\r\nHost: x\r\nContent-Length: {}\r\n\r\n{}", body.size(), body))
            .starts_with("HTTP/1.1 413 Payload Too Large\r\n"));
    EXPECT_TRUE(running.roundTrip(get("/", "X: " + body + "\r\n")).starts_with("HTTP/1.1 431 "));

    // A short unread body is skipped.
    TestServer ignoringBody([](Request&, Reply& reply) { reply.send(200, "!"); });
    Client client(ignoringBody.server->port());
    // These 100,000 bytes are below the 256 KiB that may be skipped. The second request follows
    // directly, so skipping a byte too many or too few would spoil it.
    client.send("POST / HTTP/1.1\r\nHost: x\r\nContent-Length: 100000\r\n\r\n" + body.substr(0, 100'000) + get("/"));
    client.readThrough("!");
    // Compared in full, to show that the second response doesn't announce a close.
    EXPECT_EQ(client.readThrough("!"), "HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\n!");
}

TEST(Server, RefusesMalformedRequestsAndKeepsServing)
{
    TestServer running(echo);
    EXPECT_TRUE(running.roundTrip("\x16\x03\x01 hello \r\n\r\n").starts_with("HTTP/1.1 400 Bad Request\r\n"));
    EXPECT_TRUE(running.roundTrip("GET / HTTP/3\r\n\r\n").ends_with("\r\n\r\nunsupported protocol version\n"));
    Client half(running.server->port());
    // The input ends within a header. The client can still read, so it has to get an error.
    half.send("GET / HTTP/1.1\r\nHost").socket().shutdownWrite();
    EXPECT_TRUE(half.readAll().starts_with("HTTP/1.1 400 "));
    // A new connection works after the failures on the others.
    EXPECT_TRUE(running.roundTrip("GET / HTTP/1.0\r\n\r\n").starts_with("HTTP/1.1 200 "));
}

TEST(Server, SurvivesFailingHandlers)
{
    TestServer running([](Request& request, Reply& reply) {
        // Part of the response is out before the exception, so its status can't be changed any
        // more.
        if (request.path == "/late")
            (void)reply.write("begun");
        // Returns without a reply, which counts as a failure as well.
        if (request.path != "/silent")
            throw std::runtime_error("broken");
    });
    std::string const close = "Connection: close\r\n";
    EXPECT_TRUE(running.roundTrip(get("/early", close)).starts_with("HTTP/1.1 500 Internal Server Error\r\n"));
    EXPECT_TRUE(running.roundTrip(get("/silent", close)).starts_with("HTTP/1.1 500 Internal Server Error\r\n"));
    // The status was 200, so the missing last chunk is the sole sign of the failure.
    EXPECT_TRUE(running.roundTrip(get("/late")).ends_with("\r\n\r\n5\r\nbegun\r\n"))
        << "the client can tell that it is incomplete";
    // One line for each request, in the order of the round trips, each of which ends before the
    // next begins.
    EXPECT_EQ(running.log.text(), "GET \"/early\": broken\nGET \"/silent\": not answered\nGET \"/late\": broken\n");
}

TEST(Server, CancelsARequestWhenItsClientDisconnects)
{
    // Declared before the server, so that it outlives the handler that sets it.
    std::promise<Result<>> sleepResult;
    TestServer running([&](Request& request, Reply& reply) {
        EXPECT_TRUE(reply.write("here"));
        sleepResult.set_value(request.context.sleep(20s));
    });
    {
        Client client(running.server->port());
        // Waiting for the text makes sure that the handler is running. The client closes at the
        // end of this block.
        client.send(get("/")).readThrough("here");
    }
    // Had the sleep run its full length, there would be no error to look at.
    EXPECT_TRUE(sleepResult.get_future().get().error().is(Cause::Cancelled));
}

TEST(Server, CancelsTheContextAfterTheHandlerReturns)
{
    Context kept = Context::background();
    TestServer running([&](Request& request, Reply& reply) {
        EXPECT_TRUE(request.context.check());
        // The copy outlives the request and shows what happens to its context afterwards.
        kept = request.context;
        reply.send(200, "");
    });
    // Returns when the connection has closed, so the handler no longer writes to the variable read
    // below.
    running.roundTrip(get("/", "Connection: close\r\n"));
    EXPECT_TRUE(kept.cancelled());
}

TEST(Server, LetsAHandlerTakeOverTheConnection)
{
    TestServer running([](Request& request, Reply& reply) {
        auto const connection = *reply.takeOver();
        char bytes[10];
        // These bytes arrived together with the request, so they have to be handed over along with
        // the connection.
        EXPECT_EQ(*connection->read(bytes, 3, request.context), 3U);
        EXPECT_TRUE(connection->write(std::string(bytes, 3) + "!"));
        // Asks for 10 bytes but gets the one that is left, so a read doesn't wait until its buffer
        // is full.
        EXPECT_EQ(*connection->read(bytes, 10, request.context), 1U);
        EXPECT_TRUE(connection->write(std::string(bytes, 1)));
        // The client is still there but sends nothing more, so this read ends by its own timeout.
        EXPECT_TRUE(connection->read(bytes, 10, request.context.withTimeout(1ms)).error().is(Cause::DeadlineExceeded));
    });
    EXPECT_EQ(running.roundTrip(get("/") + "abcd"), "abc!d") << "the connection closes when the handler returns";
}

TEST(Server, ShutsDownGracefully)
{
    std::atomic<int> begun = 0;
    std::atomic<bool> stopping = false;
    TestServer running([&](Request& request, Reply& reply) {
        ++begun;
        if (request.path == "/stream") {
            EXPECT_TRUE(reply.write("begun"));
            // The stream is cancelled as soon as the shutdown begins, long before the grace period
            // of 20 s is over.
            EXPECT_FALSE(request.context.sleep(20s));
            // A cancelled stream can still send a last piece.
            EXPECT_TRUE(reply.write("bye"));
        } else if (request.path == "/work") {
            // Held until the idle client and the stream have ended, so those can't have waited for
            // this request.
            stopping.wait(false);
            EXPECT_TRUE(request.context.sleep(20ms)) << "requests get the grace period";
            reply.send(200, "done");
        } else {
            reply.send(200, "idle");
        }
    });
    int const port = running.server->port();
    Client idle(port), stream(port), work(port);
    idle.send(get("/")).readThrough("idle");
    stream.send(get("/stream")).readThrough("begun");
    work.send(get("/work"));
    // All three handlers must have begun, or the shutdown might meet a connection without a
    // request.
    while (begun < 3)
        std::this_thread::sleep_for(1ms);

    // On its own thread, because it blocks until the work is done. Declared after the server, so
    // it is joined before the server is destroyed.
    std::jthread shutdown([&] { running.server->shutdown(20s); });
    EXPECT_EQ(idle.readAll(), "");
    // The first line break still belongs to the chunk "begun". The last chunk is there, so the
    // stream looks complete.
    EXPECT_EQ(stream.readAll(), "\r\n3\r\nbye\r\n0\r\n\r\n");
    // Changed before the notification, because the waiting handler looks at the value again when
    // it wakes.
    stopping = true;
    stopping.notify_all();
    EXPECT_TRUE(work.readAll().ends_with("done"));
    EXPECT_FALSE(Socket::connect(Context::background(), "127.0.0.1", port));
}

TEST(Server, ShutdownCancelsRequestsAfterTheGracePeriod)
{
    std::atomic<bool> begun = false;
    TestServer running([&](Request& request, Reply&) {
        begun = true;
        begun.notify_all();
        // Fails because of the cancellation after the grace period; the handler then returns
        // without a reply.
        EXPECT_FALSE(request.context.sleep(20s));
    });
    Client stuck(running.server->port());
    stuck.send(get("/"));
    // Without this, the shutdown could come before the request was read.
    begun.wait(false);
    running.server->shutdown(20ms);
    // The connection is cut without a response, not even one with status 500.
    EXPECT_EQ(stuck.readAll(), "");
}

TEST(Server, ShutdownWaitsForHandlersButNotForIdleClients)
{
    std::promise<void> begun;
    TestServer running([&](Request& request, Reply& reply) {
        begun.set_value();
        // Succeeds if the shutdown doesn't cancel it, as 20 ms is well within the grace period.
        EXPECT_TRUE(request.context.sleep(20ms));
        reply.send(200, "done");
    });
    Client client(running.server->port());
    client.send(get("/"));
    begun.get_future().wait();
    auto const start = SteadyClock::now();
    running.server->shutdown(20s);
    // The client keeps its connection open after the response. If the shutdown waited for it, the
    // whole grace period of 20 s would pass.
    EXPECT_LT(SteadyClock::now() - start, 4s);
    EXPECT_TRUE(client.readAll().ends_with("done"));
}

TEST(Server, RetriesAcceptWhenOutOfDescriptors)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "this build's sanitisers need free file descriptors";
#endif
    RecordingLog log;
    auto const server = Server::listen(0, echo, log).value();
    // Connected before the limit is lowered, because this takes a descriptor. The connection waits
    // until serve() accepts it.
    Client client(server->port());
    client.send("GET / HTTP/1.0\r\n\r\n");

    rlimit before {};
    getrlimit(RLIMIT_NOFILE, &before);
    // Allows descriptors 0 to 2, so no new one can be opened, while those already open keep
    // working. The hard limit stays, which lets the test raise the soft one again.
    rlimit const standardStreamsOnly { 3, before.rlim_max };
    setrlimit(RLIMIT_NOFILE, &standardStreamsOnly);
    // Started after the limit is in force, so that the first accept fails.
    std::jthread const serving([&] { EXPECT_TRUE(server->serve()); });
    // Waits for the message, which proves that an attempt has failed before the limit is restored.
    for (auto const timeout = Context::background().withTimeout(20s); log.text().empty() && timeout.sleep(1ms);) { }
    setrlimit(RLIMIT_NOFILE, &before);

    // A single line, however many attempts failed in the meantime.
    EXPECT_EQ(log.text(), "new connections have to wait: too many open files\n");
    EXPECT_TRUE(client.readAll().starts_with("HTTP/1.1 200 OK\r\n"));
    // Needed before the thread is joined at the end of the scope, since serve() wouldn't return
    // otherwise.
    server->shutdown(0s);
}

TEST(ServedConnection, TimesOutOnSlowHeaders)
{
    auto listener = *Listener::open(0);
    Handler const handler = echo;
    // A client that sends nothing just has to see the connection end, while one that stops within
    // a head gets 408. In the last case the reply "GET / " has 6 bytes, and the 408 for the
    // unfinished second request follows it directly.
    for (auto const& [bytes, expected] : std::initializer_list<std::pair<std::string, std::string>> {
             { "", "" },
             { "GET / HTTP/1.1\r\nHo", "HTTP/1.1 408 Request Timeout\r\n" },
             { get("/") + "GE", "HTTP/1.1 200 OK\r\nContent-Length: 6\r\n\r\nGET / HTTP/1.1 408 Request Timeout\r\n" },
         }) {
        Client client(listener.port());
        client.send(bytes); // before the server begins to wait for them
        std::jthread server([&] { ServedConnection(*listener.accept(), silentLog(), 20ms).serve(handler); });
        EXPECT_TRUE(client.readAll().starts_with(expected)) << bytes;
        // The server's thread is joined at the end of each round, so the client's side is shut
        // down first.
        client.socket().shutdown();
    }
}

TEST(ServedConnection, TimesOutOnABodyThatStops)
{
    auto listener = *Listener::open(0);
    std::string const post = "POST / HTTP/1.1\r\nHost: a\r\n";
    // The client stops at three different points: within a body of known length, within a size
    // line, and after a chunk's data but before its line break.
    for (std::string const& bytes : { post + "Content-Length: 9\r\n\r\nab",
             post + "Transfer-Encoding: chunked\r\n\r\n2", post + "Transfer-Encoding: chunked\r\n\r\n2\r\nab" }) {
        Client client(listener.port());
        Handler const handler = [](Request& request, Reply& reply) {
            auto const body = request.body();
            // The connection can still carry a reply after the timeout, which is how the test
            // learns of the cause.
            reply.send(400, !body && body.error().is(Cause::DeadlineExceeded) ? "timeout" : "no timeout");
        };
        // Just the last timeout is short, so a quick failure can't come from the other two.
        std::jthread server([&] { ServedConnection(*listener.accept(), silentLog(), 20s, 20s, 20ms).serve(handler); });
        EXPECT_TRUE(client.send(bytes).readAll().ends_with("\r\n\r\ntimeout")) << bytes;
        client.socket().shutdown();
    }
}

TEST(ServedConnection, DisconnectsAClientThatStopsReadingAnEventStream)
{
    auto listener = *Listener::open(0);
    std::promise<void> writeFailed;
    std::promise<void> clientSawEnd;
    Handler const handler = [&](Request&, Reply& reply) {
        reply.headers.set("Content-Type", "text/event-stream");
        std::string const piece(1 << 16, 'x');
        // The client doesn't read, so the buffers between the two fill up until a write takes too
        // long and fails.
        while (reply.write(piece)) { }
        writeFailed.set_value();
        // Keeps the handler from returning, so that the client sees the end because of the failed
        // write and not because the handler is done.
        clientSawEnd.get_future().wait();
    };
    Client client(listener.port());
    client.send(get("/"));
    std::jthread server([&] { ServedConnection(*listener.accept(), silentLog(), 20s, 20ms).serve(handler); });

    // Waits before reading anything, since reading would make room and let the writes go on.
    EXPECT_EQ(writeFailed.get_future().wait_for(60s), std::future_status::ready);
    EXPECT_FALSE(client.readAll().ends_with("0\r\n\r\n")) << "the stream must not look complete";
    // Releases the handler; otherwise the server's thread could not be joined.
    clientSawEnd.set_value();
    client.socket().shutdown();
}

} // namespace
} // namespace zelvik::http
