#include "net/http_client.h"

#include "base/crypto.h"
#include "base/log.h"
#include "base/text.h"
#include "net/http_server.h"
#include "testing/foreign_server.h"

#include <arpa/inet.h>
#include <atomic>
#include <gmock/gmock.h>
#include <mutex>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace zelvik::http {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;
using ::testing::Not;

auto const forever = Context::background();

constexpr char closeWithoutResponse[] = "close";

// A raw server that responds to each request with the bytes the test gives it. An empty response leaves the client
// waiting; one that contains "Connection: close" closes the connection.
class RawServer {
public:
    using Answering = std::function<std::string(std::string const& request)>;

    explicit RawServer(Answering respond)
        : respond_(std::move(respond))
        , listener_(socket(AF_INET, SOCK_STREAM, 0))
    {
        sockaddr_in address { .sin_family = AF_INET, .sin_addr = { htonl(INADDR_LOOPBACK) } };
        socklen_t size = sizeof address;
        EXPECT_EQ(bind(listener_, reinterpret_cast<sockaddr*>(&address), size), 0);
        EXPECT_EQ(listen(listener_, 64), 0);
        getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
        port_ = ntohs(address.sin_port);
        accepting_ = std::jthread([this] {
            for (int client; (client = accept(listener_, nullptr, nullptr)) >= 0;) {
                std::lock_guard lock(mutex_);
                clients_.push_back(client);
                serving_.emplace_back([this, client] { serve(client); });
            }
        });
    }

    ~RawServer()
    {
        shutdown(listener_, SHUT_RDWR);
        accepting_.join();
        for (int const client : clients_)
            shutdown(client, SHUT_RDWR);
        serving_.clear();
        for (int const client : clients_)
            close(client);
        close(listener_);
    }

    std::string url(std::string_view path = "/", std::string_view host = "127.0.0.1") const
    {
        return fmt::format("http://{}:{}{}", host, port_, path);
    }
    int port() const { return port_; }
    std::size_t connections() const
    {
        std::lock_guard lock(mutex_);
        return clients_.size();
    }
    std::vector<std::string> requests() const
    {
        std::lock_guard lock(mutex_);
        return requests_;
    }

private:
    void serve(int client)
    {
        std::string received;
        char buffer[16384];
        for (ssize_t count; (count = read(client, buffer, sizeof buffer)) > 0;) {
            received.append(buffer, count);
            auto const head = received.find("\r\n\r\n");
            auto const length = received.find("Content-Length: ");
            std::size_t const body = length < head ? std::stoul(received.substr(length + 16)) : 0;
            bool const chunked = received.find("Transfer-Encoding: chunked") < head;
            if (head == std::string::npos || received.size() < head + 4 + body
                || (chunked && !received.ends_with("0\r\n\r\n")))
                continue;
            {
                std::lock_guard lock(mutex_);
                requests_.push_back(received);
            }
            auto const response = respond_(std::exchange(received, {}));
            if (response == closeWithoutResponse) {
                shutdown(client, SHUT_RDWR);
                break;
            }
            if (send(client, response.data(), response.size(), MSG_NOSIGNAL) < 0)
                break;
            if (response.find("Connection: close") != std::string::npos)
                shutdown(client, SHUT_RDWR);
        }
    }

    Answering const respond_;
    int const listener_;
    int port_ = 0;
    mutable std::mutex mutex_; // guards the fields below
    std::vector<int> clients_;
    std::vector<std::string> requests_;
    std::vector<std::jthread> serving_;
    std::jthread accepting_;
};

std::string response(std::string_view body, std::string_view headers = "", std::string_view status = "200 OK")
{
    return fmt::format("HTTP/1.1 {}\r\nContent-Length: {}\r\n{}\r\n{}", status, body.size(), headers, body);
}

std::string redirect(int status, std::string_view to)
{
    return response("moved", fmt::format("Location: {}\r\n", to), fmt::format("{} Moved", status));
}

TEST(HttpClient, SendsARequestAndReturnsTheResponse)
{
    RawServer peer([](auto&) { return response("brew", "X-Kind: tea\r\nx-kind: green\r\n", "418 I'm a teapot"); });
    ClientRequest request { .method = "PUT", .url = peer.url("/a b?c=d e#part"), .body = std::string("one\0two", 7) };
    request.headers.set("Authorization", "Bearer t");
    request.headers.set("X-Empty", "");
    auto const received = send(forever, request).value();
    EXPECT_EQ(received.status, 418);
    EXPECT_EQ(received.body, "brew");
    EXPECT_EQ(received.headers.get("X-KIND"), "tea");
    EXPECT_EQ(received.url, peer.url("/a%20b?c=d+e"));

    auto const sent = peer.requests().at(0);
    EXPECT_TRUE(sent.starts_with("PUT /a%20b?c=d+e HTTP/1.1\r\n")) << sent;
    EXPECT_THAT(sent, HasSubstr("\r\nAuthorization: Bearer t\r\n"));
    EXPECT_THAT(sent, HasSubstr("\r\nX-Empty:\r\n"));
    EXPECT_TRUE(sent.ends_with(std::string("\r\n\r\none\0two", 11)));
    for (auto const header : { "Content-Type", "Expect", "User-Agent" })
        EXPECT_THAT(sent, Not(HasSubstr(header)));
}

TEST(HttpClient, ReusesConnectionsAcrossThreads)
{
    RawServer peer([](auto&) { return response("x"); });
    for (int i = 0; i < 3; ++i)
        std::jthread([&] { EXPECT_EQ(send(forever, { .url = peer.url() })->body, "x"); });
    EXPECT_EQ(peer.connections(), 1u);

    RawServer leaving([](auto&) { return response("x", "X-Unannounced: Connection: close\r\n"); });
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(send(forever, { .url = leaving.url() })->body, "x");
}

TEST(HttpClient, FollowsRedirectsAsBrowsersDo)
{
    struct {
        int status;
        char const* method;
        char const* then;
        bool body;
    } const cases[] = {
        { 301, "POST", "GET", false },
        { 302, "POST", "GET", false },
        { 302, "PUT", "PUT", true },
        { 303, "PUT", "GET", false },
        { 303, "HEAD", "HEAD", false },
        { 307, "POST", "POST", true },
        { 308, "DELETE", "DELETE", true },
    };
    for (auto const& [status, method, then, body] : cases) {
        RawServer peer([&](auto& request) {
            bool const head = request.starts_with("HEAD");
            if (request.find(" /old/page ") != std::string::npos)
                return head ? "HTTP/1.1 303 Moved\r\nLocation: ../new\r\n\r\n" : redirect(status, "../new");
            return head ? "HTTP/1.1 200 OK\r\n\r\n" : response("here");
        });
        ClientRequest request { .method = method, .url = peer.url("/old/page") };
        request.body = std::string_view(method) == "HEAD" ? "" : "text";
        auto const received = send(forever, request).value();
        EXPECT_EQ(received.url, peer.url("/new"));
        auto const second = peer.requests().at(1);
        EXPECT_TRUE(second.starts_with(fmt::format("{} /new HTTP/1.1", then))) << status << method << second;
        EXPECT_EQ(second.ends_with("text"), body) << status << method;
    }
}

TEST(HttpClient, LimitsRedirects)
{
    RawServer peer([](auto&) { return redirect(302, "/again"); });
    EXPECT_EQ(send(forever, { .url = peer.url(), .redirects = 3 }).error().text(), "stopped after 3 redirects");
    EXPECT_EQ(peer.requests().size(), 4u);
    auto const first = send(forever, { .url = peer.url(), .redirects = 0 }).value();
    EXPECT_EQ(first.status, 302);
    EXPECT_EQ(first.body, "moved");
}

TEST(HttpClient, DropsCredentialsOnCrossOriginRedirects)
{
    RawServer elsewhere([](auto&) { return response("there"); });
    RawServer peer([&](auto& request) {
        return redirect(307, request.find(" /near ") != std::string::npos ? elsewhere.url() : "/near");
    });
    ClientRequest request { .url = fmt::format("http://ann:s3cret@127.0.0.1:{}/", peer.port()) };
    request.headers.set("Cookie", "session=1");
    request.headers.set("X-Api-Key", "k");
    request.headers.set("Accept", "text/html");
    auto const basic = "Authorization: Basic " + crypto::base64("ann:s3cret");

    EXPECT_EQ(send(forever, request)->body, "there");
    EXPECT_THAT(peer.requests().at(1), HasSubstr(basic)) << "the same origin gets the credentials";
    EXPECT_THAT(peer.requests().at(1), HasSubstr("Cookie"));
    auto const seen = elsewhere.requests().at(0);
    EXPECT_THAT(seen, HasSubstr("Accept: text/html"));
    for (auto const secret : { "Authorization", "Cookie", "Api-Key", "s3cret" })
        EXPECT_THAT(seen, Not(HasSubstr(secret))) << "another port is another origin";
}

TEST(HttpClient, RefusesOtherSchemes)
{
    RawServer peer([](auto&) { return redirect(302, "file:///etc/passwd"); });
    for (auto const& url : { std::string("file:///etc/passwd"), std::string("ftp://127.0.0.1/x"), peer.url() })
        EXPECT_EQ(send(forever, { .url = url }).error().text(), "only http and https URLs are allowed") << url;
    for (std::string const url : { "", "no address", "http://", "http://a:b:c/", "http://ann:s3cret@[x/" }) {
        auto const error = send(forever, { .url = url }).error();
        EXPECT_EQ(error.text(), "the URL is not well formed") << url;
    }
    ClientRequest request { .url = peer.url() };
    request.headers.set("X-Name", "one\r\nAuthorization: two");
    EXPECT_EQ(send(forever, request).error().text(), "the header \"X-Name\" holds a line break");
    EXPECT_EQ(peer.requests().size(), 1u);
}

// 100,000 times the letter a.
std::string packedLetters()
{
    return crypto::decodeBase64(
        "H4sIAAAAAAACA+3BMQEAAADCoKzrX8IaHkABAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA"
        "AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAArwaH+uIboIYBAA==")
        .value();
}

TEST(HttpClient, EnforcesTheBodyLimit)
{
    auto const packed = packedLetters();
    RawServer peer([&](auto& request) {
        bool const compressed = request.find("Accept-Encoding: gzip") != std::string::npos;
        return compressed ? response(packed, "Content-Encoding: gzip\r\n") : response(std::string(100'000, 'a'));
    });
    ClientRequest whole { .url = peer.url(), .bodyLimit = 100'000 };
    auto const received = send(forever, whole).value();
    EXPECT_EQ(received.body, std::string(100'000, 'a'));
    EXPECT_FALSE(received.truncated);
    EXPECT_FALSE(received.headers.has("Content-Length")) << "it was the compressed length";

    for (bool const part : { false, true }) {
        ClientRequest small { .url = peer.url(), .bodyLimit = 99'999 };
        if (part)
            small.headers.set("Range", "bytes=0-");
        EXPECT_EQ(send(forever, small).error().text(), "the answer is longer than 99999 bytes");
        small.truncateAtLimit = true;
        auto const cut = send(forever, small).value();
        EXPECT_EQ(cut.body.size(), 99'999u);
        EXPECT_TRUE(cut.truncated);
    }
}

TEST(HttpClient, StreamsTheBody)
{
    RawServer peer([](auto& request) {
        return request.find(" /missing ") != std::string::npos ? response("none", "", "404 Not Found")
                                                               : response(std::string(1 << 20, 'b'));
    });
    std::size_t taken = 0;
    ClientRequest request { .url = peer.url(), .bodyLimit = 10 };
    request.onHeaders = [&](ClientResponse const& head) {
        EXPECT_EQ(head.status, 200);
        EXPECT_EQ(taken, 0u) << "called before the body arrives";
    };
    request.onBody = [&](std::string_view piece) -> Result<> {
        taken += piece.size();
        return {};
    };
    EXPECT_EQ(send(forever, request)->body, "");
    EXPECT_EQ(taken, 1u << 20) << "the limit does not apply to onBody";
    request.onHeaders = nullptr;

    request.onBody = [&](std::string_view) -> Result<> { return fail(Error("disk full", Cause::System, 28)); };
    EXPECT_EQ(send(forever, request).error().text(), "disk full");
    request.url = peer.url("/missing");
    EXPECT_EQ(send(forever, request)->body, "none");
}

TEST(HttpClient, SendsABodyWhileItArrives)
{
    RawServer peer([](auto&) { return response("no", "Content-Encoding: gzip\r\n", "404 Not Found"); });
    for (bool const sizeIsKnown : { true, false }) {
        std::vector<std::string> left { "three", "two", "one" };
        std::string received;
        ClientRequest request { .method = "POST", .url = peer.url(), .redirects = 0 };
        request.bodyStream = BodyStream { .size = sizeIsKnown ? std::optional<std::uint64_t>(11) : std::nullopt,
            .next = [&]() -> Result<std::string> {
                if (left.empty())
                    return "";
                auto next = std::move(left.back());
                left.pop_back();
                return next;
            } };
        request.decompress = false;
        request.onBodyOfErrors = true;
        request.onBody = [&](std::string_view piece) -> Result<> {
            received += piece;
            return {};
        };
        auto const answer = send(forever, request).value();
        EXPECT_EQ(received, "no");
        EXPECT_EQ(answer.headers.get("Content-Encoding"), "gzip") << "the body is passed on as it was sent";

        auto const sent = peer.requests().back();
        EXPECT_THAT(sent, HasSubstr(sizeIsKnown ? "\r\nContent-Length: 11\r\n" : "\r\nTransfer-Encoding: chunked\r\n"));
        EXPECT_THAT(sent, Not(HasSubstr("Accept-Encoding")));
        EXPECT_TRUE(sent.ends_with(sizeIsKnown ? "onetwothree" : "\r\n5\r\nthree\r\n0\r\n\r\n")) << sent;

        request.bodyStream->next = []() -> Result<std::string> { return fail("the client left"); };
        EXPECT_EQ(send(forever, request).error().text(), "the client left");
        request.redirects = 1;
        EXPECT_FALSE(send(forever, request));
    }
}

TEST(HttpClient, SendsAStreamedBodyAgainWhenThePooledConnectionIsClosed)
{
    std::atomic<int> asked = 0;
    RawServer peer([&](auto&) { return ++asked == 2 ? closeWithoutResponse : response("ok"); });
    for (std::size_t const size : { 9, 200'000, 9 }) {
        ClientRequest request { .method = "POST", .url = peer.url(), .redirects = 0 };
        request.bodyStream = BodyStream { .size = size, .next = [left = size]() mutable -> Result<std::string> {
                                             return std::string(std::exchange(left, 0), 'x');
                                         } };
        auto const answer = send(forever, request);
        EXPECT_EQ(answer ? answer->body : answer.error().text(), "ok");
        EXPECT_TRUE(peer.requests().back().ends_with("\r\n\r\n" + std::string(size, 'x')));
    }
    EXPECT_EQ(asked, 4);
}

TEST(HttpClient, LimitsTheSilenceAndNotTheWholeCall)
{
    RawServer silent([](auto&) { return std::string(); });
    RawServer stalling([](auto&) { return "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf"; });
    for (auto const& url : { silent.url(), stalling.url() }) {
        auto const answer = send(forever, { .url = url, .maxSilence = 30ms });
        ASSERT_FALSE(answer) << url;
        EXPECT_EQ(answer.error().text(), "timed out, because nothing more came");
        EXPECT_TRUE(answer.error().is(Cause::DeadlineExceeded));
    }

    // Both directions count: a slow upload, and then a slow answer.
    constexpr auto pause = 150ms;
    auto const server = Server::listen(
        0,
        [&](Request& request, Reply& reply) {
            (void)request.body();
            for (int piece = 0; piece < 10; ++piece) {
                (void)reply.write("x");
                (void)request.context.sleep(pause);
            }
        },
        silentLog())
                            .value();
    std::jthread const serving([&] { (void)server->serve(); });
    ClientRequest request { .method = "POST",
        .url = fmt::format("http://127.0.0.1:{}/", server->port()),
        .maxSilence = 1400ms,
        .redirects = 0 };
    request.bodyStream = BodyStream { .size = 10, .next = [&]() -> Result<std::string> {
                                         (void)forever.sleep(pause);
                                         return "y";
                                     } };
    auto const started = SteadyClock::now();
    auto const answer = send(forever, request);
    EXPECT_EQ(answer ? answer->body : answer.error().text(), "xxxxxxxxxx");
    EXPECT_GT(SteadyClock::now() - started, 2 * request.maxSilence);
    server->shutdown({});
}

TEST(HttpClient, CanBeCancelledInEveryPhase)
{
    std::atomic<int> asked = 0;
    RawServer silent([&](auto&) { return ++asked, std::string(); });
    RawServer stalling([&](auto&) { return ++asked, "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf"; });
    auto const handshake = fmt::format("https://127.0.0.1:{}/", silent.port()); // never answered or counted
    for (auto const& url : { silent.url(), stalling.url(), handshake }) {
        EXPECT_TRUE(send(forever, { .url = url, .timeout = 20ms }).error().is(Cause::DeadlineExceeded));
        EXPECT_TRUE(send(forever.withTimeout(20ms), { .url = url }).error().is(Cause::DeadlineExceeded));

        Cancellation cancellation(forever);
        auto const before = asked.load();
        std::jthread canceller([&] {
            while (asked == before && url != handshake)
                std::this_thread::yield();
            std::this_thread::sleep_for(5ms);
            cancellation.cancel();
        });
        EXPECT_TRUE(send(cancellation.context(), { .url = url }).error().is(Cause::Cancelled));
        EXPECT_TRUE(send(cancellation.context(), { .url = url }).error().is(Cause::Cancelled)) << "already ended";
    }

    // Decompressing what has arrived can take minutes.
    RawServer packing([](auto&) { return response(packedLetters(), "Content-Encoding: gzip\r\n"); });
    Cancellation cancellation(forever);
    std::size_t taken = 0;
    ClientRequest request { .url = packing.url() };
    request.onBody = [&](std::string_view piece) -> Result<> {
        taken += piece.size();
        cancellation.cancel();
        return {};
    };
    EXPECT_TRUE(send(cancellation.context(), request).error().is(Cause::Cancelled));
    EXPECT_LT(taken, 100'000u);
}

TEST(HttpClient, ReportsTheCauseOfAFailure)
{
    RawServer half([](auto&) { return "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: 9\r\n\r\nhalf"; });
    EXPECT_THAT(send(forever, { .url = half.url() }).error().text(), HasSubstr("with 5 bytes"));
    for (std::string const begun : { "HTTP/1.1 200 OK\r\nConnection: close\r\n",
             "HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 200 OK\r\nConnection: close\r\n",
             "HTTP/1.1 101 Switching Protocols\r\nConnection: close\r\n\r\n" }) {
        RawServer headless([&](auto&) { return begun; });
        EXPECT_FALSE(send(forever, { .url = headless.url() })) << begun;
    }

    int port = 0;
    {
        RawServer gone([](auto&) { return ""; });
        port = gone.port();
    }
    auto const refused
        = send(forever, { .url = fmt::format("http://ann:s3cret@127.0.0.1:{}/?token=t0ken", port) }).error();
    EXPECT_TRUE(refused.is(Cause::System));
    EXPECT_EQ(refused.code(), ECONNREFUSED);
    EXPECT_THAT(refused.text(), Not(HasSubstr("s3cret")));
    EXPECT_THAT(refused.text(), Not(HasSubstr("t0ken")));
}

TEST(HttpClient, ChecksEveryUrlAndAddress)
{
    RawServer inner([](auto&) { return response("inside"); });
    RawServer outer([&](auto&) { return redirect(302, inner.url("/", "127.0.0.2")); });
    EXPECT_EQ(send(forever, { .url = inner.url() })->body, "inside") << "leaves a connection that could be used again";

    std::vector<std::string> asked;
    auto const allowing = [&](std::string const& refused) {
        return [&asked, refused](std::string const& what) -> Result<> {
            asked.push_back(what);
            if (what == refused)
                return fail("not {}", what);
            return {};
        };
    };
    ClientRequest request { .url = outer.url("/", "localhost") };
    request.allowAddress = allowing("127.0.0.2");
    EXPECT_EQ(send(forever, request).error().text(), "not 127.0.0.2");
    EXPECT_THAT(asked, ::testing::Contains("127.0.0.1"));

    for (auto const loopback : { "127.0.0.1", "2130706433", "127.1", "0x7f.1", "[::ffff:127.0.0.1]", "localhost" }) {
        asked.clear();
        request.url = inner.url("/", loopback);
        request.allowAddress = [&](std::string const& address) -> Result<> { return fail("not {}", address); };
        EXPECT_THAT(
            send(forever, request).error().text(), ::testing::MatchesRegex("not (127.0.0.1|::1|::ffff:127.0.0.1)"))
            << loopback;
    }

    asked.clear();
    request.allowAddress = nullptr;
    request.url = outer.url();
    request.allowUrl = allowing(inner.url("/", "127.0.0.2"));
    EXPECT_EQ(send(forever, request).error().text(), "not " + inner.url("/", "127.0.0.2"));
    EXPECT_THAT(asked, ::testing::ElementsAre(outer.url(), inner.url("/", "127.0.0.2")));
    EXPECT_EQ(inner.requests().size(), 1u);

    std::string const invalidHost(64, 'x'); // too long for a host name, so no DNS query is sent
    request.url = fmt::format("http://{}/", invalidHost);
    request.allowUrl = nullptr;
    request.allowAddress = allowing("");
    auto const unknown = send(forever, request).error();
    EXPECT_TRUE(unknown.is(Cause::NotFound));
    EXPECT_THAT(unknown.text(), HasSubstr(fmt::format("cannot resolve hostname \"{}\": ", invalidHost)));
}

TEST(HttpClient, SendsNothingToAnotherUsersServer)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "requires root";
    RawServer own([](std::string const&) { return "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok"; });
    for (int request = 0; request < 2; ++request)
        EXPECT_EQ(send(forever, { .url = own.url(), .onlyOwnServer = true }).value().body, "ok");
    EXPECT_EQ(own.connections(), 1u) << "also a pooled connection";

    testing::ForeignServer foreign("taken");
    ClientRequest request { .method = "POST", .url = fmt::format("http://127.0.0.1:{}/", foreign.port()) };
    request.body = "secret";
    request.headers.set("Authorization", "Bearer secret");
    request.onlyOwnServer = true;
    EXPECT_EQ(send(forever, request).error().text(), "the server is user 54321");
    EXPECT_TRUE(foreign.requests.take().empty());

    request.onlyOwnServer = false;
    EXPECT_EQ(send(forever, request).value().body, "taken");
    request.onlyOwnServer = true;
    EXPECT_FALSE(send(forever, request)) << "although that connection is in the pool";
}

} // namespace
} // namespace zelvik::http
