#include "base/log.h"
#include "net/http_server.h"
#include "webtools/web_fetch.h"
#include "webtools/web_search.h"

#include <gmock/gmock.h>
#include <mutex>
#include <thread>

namespace zelvik::webtools {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::StartsWith;

auto const background = Context::background();

// A local HTTP server with test pages.
class TestSite {
public:
    TestSite()
    {
        routes.handle("/page", [](auto&, auto& reply) { reply.send(200, "<title>No</title><h1>Tea</h1>\n<p>Green"); });
        routes.handle("/plain", [](auto&, auto& reply) { reply.send(200, "one\n   two"); });
        routes.handle("/nothing", [](auto&, auto& reply) { reply.send(204, ""); });
        routes.handle("/missing", [](auto&, auto& reply) { reply.send(404, "<p>no such page"); });
        // 6 MiB, which is more than the 5 MiB that a fetch keeps.
        routes.handle("/long", [](auto&, auto& reply) { reply.send(200, std::string(6 << 20, 'x')); });
        // Announces 9 bytes but sends 4, so the failure comes after a good status line. Taking
        // over the connection allows a reply that contradicts its own header.
        routes.handle("/broken", [](auto&, auto& reply) {
            (void)reply.takeOver().value()->write("HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf");
        });
        // Redirects to whatever address the "to" parameter names.
        routes.handle("/elsewhere", [](auto& request, auto& reply) {
            reply.headers.set("Location", request.queryValue("to"));
            reply.send(302, "");
        });
        auto const serve = [this](http::Request& request, http::Reply& reply) {
            {
                // Requests are recorded on the server's side while a test reads them from its own
                // thread. The lock ends before the page is served.
                std::lock_guard lock(mutex_);
                requests_.push_back(request);
            }
            routes.serve(request, reply);
        };
        // Port 0 lets the system choose a free port, which at() then puts into the URLs.
        server_ = http::Server::listen(0, serve, silentLog()).value();
        serving_ = std::jthread([this] { (void)server_->serve(); });
    }
    // The thread's destructor joins, so serve() must have been told to end before the members are
    // destroyed.
    ~TestSite() { server_->shutdown(std::chrono::seconds(1)); }

    std::string at(std::string_view path, std::string_view host = "127.0.0.1") const
    {
        return fmt::format("http://{}:{}{}", host, server_->port(), path);
    }
    std::vector<http::Request> requests()
    {
        std::lock_guard lock(mutex_);
        return requests_;
    }

    http::Routes routes;

private:
    std::mutex mutex_; // guards seen_
    std::vector<http::Request> requests_;
    std::unique_ptr<http::Server> server_;
    // Declared last and therefore destroyed first: the thread has ended before the server, the
    // routes and the mutex that it uses go away.
    std::jthread serving_;
};

// Treats 127.0.0.1 as a public address, so that the test server can be fetched.
Result<> publicInTests(std::string const& address)
{
    return address == "127.0.0.1" ? Result<>() : WebAddressSafe(address);
}

// Returns the page or the error's text, so that a test can compare either with one string.
std::string fetch(std::string const& url, AddressRule const& rule = publicInTests)
{
    auto const page = FetchURLAsMarkdown(background, url, rule);
    return page ? *page : page.error().text();
}

TEST(WebFetch, ReturnsAPageAsMarkdown)
{
    TestSite site;
    // The title is left out, and the line feed between the two blocks survives as a blank
    // paragraph.
    EXPECT_EQ(fetch(site.at("/page")), "# Tea\n\n \n\nGreen\n");
    EXPECT_THAT(site.requests().at(0).headers.get("User-Agent"),
        StartsWith("Mozilla/5.0 (compatible; ZelvikAssistant/1.0; +https://"));
    EXPECT_THAT(site.requests().at(0).headers.get("Accept"), StartsWith("text/html,"));
    EXPECT_EQ(fetch(site.at("/plain")), "one two\n");
    EXPECT_EQ(fetch(site.at("/nothing")), "\n");
    EXPECT_EQ(fetch(site.at("/missing")), "fetch returned HTTP 404");
    EXPECT_EQ(fetch(site.at("/long")).size(), webFetchMaxBytes + 1) << "truncated, plus a line feed";
    // The status had already arrived, so the error speaks of the body and not of a failed fetch.
    EXPECT_THAT(fetch(site.at("/broken")), StartsWith("read body: "));
    EXPECT_EQ(fetch(site.at("/elsewhere?to=/plain")), "one two\n");
}

TEST(WebFetch, RefusesPrivateAddresses)
{
    TestSite site;
    for (auto const host : { "127.0.0.1", "2130706433", "127.1", "0x7f.0.0.1", "[::ffff:127.0.0.1]", "017700000001" })
        EXPECT_EQ(fetch(site.at("/page", host), WebAddressSafe),
            "requests to private/internal address 127.0.0.1 are not allowed")
            << host;
    // Refused by name, since publicInTests would accept the address behind it.
    EXPECT_EQ(fetch(site.at("/page", "localhost")), "requests to localhost are not allowed");
    EXPECT_EQ(fetch("file:///etc/passwd"), "only http and https URLs are allowed");
    // A DNS label holds at most 63 characters, so a name of 64 cannot resolve on any network.
    EXPECT_THAT(fetch("http://" + std::string(64, 'x')), StartsWith("cannot resolve hostname \"xxx"));
    EXPECT_TRUE(site.requests().empty());

    // The first request is allowed and the redirect's target is not, hence the "fetch failed"
    // prefix that a direct refusal lacks.
    EXPECT_EQ(fetch(site.at("/elsewhere?to=" + site.at("/page", "127.0.0.2"))),
        "fetch failed: requests to private/internal address 127.0.0.2 are not allowed");
    EXPECT_EQ(fetch(site.at("/elsewhere?to=" + site.at("/page", "localhost"))),
        "fetch failed: requests to localhost are not allowed");
    EXPECT_EQ(fetch(site.at("/elsewhere?to=file:///etc/passwd")), "fetch failed: only http and https URLs are allowed");
    // One request for each of the three redirects above.
    EXPECT_EQ(site.requests().size(), 3u) << "the redirect targets got no request";
}

TEST(WebSearch, QueriesTheSearchEngine)
{
    TestSite site;
    site.routes.handle("/html/", [](auto& request, auto& reply) {
        // A 202 is a success by its class, but carries no results.
        if (request.queryValue("q") == "trouble")
            return reply.send(202, "are you a robot?");
        std::string page;
        // Twenty results are more than any limit allows, so the limit decides how many come back.
        for (int i = 0; i < 20; ++i)
            page += fmt::format("<a class=result__a href='https://example.org/{}'>{}</a>", i, request.queryValue("q"));
        reply.send(200, page);
    });
    auto const engine = duckDuckGoSearch(site.at("/html/"));
    auto const hits = WebSearch(background, " tea & cake ", 1, engine);
    EXPECT_THAT(*hits, ElementsAre(SearchResult { "tea & cake", "https://example.org/0" }));
    // The query goes out with its outer spaces. Trimming serves only to detect a blank one.
    EXPECT_EQ(site.requests().at(0).query, "q=+tea+%26+cake+");
    // Limits outside the range fall back to 5 and are not clamped: 11 gives 5, not 10.
    for (auto const& [limit, expected] : std::map<int, int> { { 0, 5 }, { -1, 5 }, { 11, 5 }, { 10, 10 } })
        EXPECT_EQ(int(WebSearch(background, "tea", limit, engine)->size()), expected) << limit;

    EXPECT_EQ(WebSearch(background, "trouble", 5, engine).error().text(), "web search returned HTTP 202");
    EXPECT_EQ(WebSearch(background, " \t", 5, engine).error().text(), "query is required");
    // The host cannot resolve, so no status arrives.
    auto const unreachable = duckDuckGoSearch("http://" + std::string(64, 'x'));
    EXPECT_THAT(WebSearch(background, "tea", 5, unreachable).error().text(), StartsWith("web search unavailable: "));
}

} // namespace
} // namespace zelvik::webtools
