#include "lib/web/search_results.h"
#include "lib/web/web_guard.h"

#include <ctime>
#include <gmock/gmock.h>

namespace zelvik {
namespace {

std::string textOf(Result<> const& result)
{
    return result ? "" : result.error().text();
}

TEST(WebGuard, AllowsOnlyPublicHttpUrls)
{
    struct {
        char const* url;
        char const* refusal;
    } const cases[] = {
        { "https://example.org", "" },
        { "HTTP://Example.org:8080/a/../b?q=http://localhost/#x", "" },
        { "https://ann:localhost@example.org/", "" },
        { "https://[2001:db8::1]:443/", "" },
        { "file:///etc/passwd", "only http and https URLs are allowed" },
        { "ftp://example.org/x", "only http and https URLs are allowed" },
        { "example.org/page", "only http and https URLs are allowed" },
        { "localhost:80", "only http and https URLs are allowed" },
        { "http://", "URL must include a hostname" },
        { "http:example.org", "URL must include a hostname" },
        { "https://:443/", "URL must include a hostname" },
        { "http://LocalHost:8080/", "requests to LocalHost are not allowed" },
        { "http://example.org@localhost/", "requests to localhost are not allowed" },
        { "http://Metadata.Google.Internal/computeMetadata/v1/",
            "requests to Metadata.Google.Internal are not allowed" },
        { "http://example.org\n/", "invalid URL: invalid control character in URL" },
        { "127.0.0.1:80/x", "invalid URL: missing protocol scheme" },
        { " https://example.org/", "invalid URL: missing protocol scheme" },
        { "http://example.org:80x/", "invalid URL: invalid port after host" },
        { "http://[::1/", "invalid URL: missing ']' in host" },
        { "http://exa mple.org/", "invalid URL: invalid character in host name" },
        { "http://localhost\\@example.org/", "invalid URL: invalid character in host name" },
    };
    for (auto const& [url, refusal] : cases)
        EXPECT_EQ(textOf(WebURLSafe(url)), refusal) << url;
}

TEST(WebGuard, RefusesPrivateAddresses)
{
    for (auto const address : { "127.0.0.1", "127.255.0.9", "10.1.2.3", "172.16.0.1", "172.31.255.255", "192.168.1.1",
             "169.254.169.254", "224.0.0.251", "0.0.0.0", "::1", "::", "fc00::1", "fdff::1", "fe80::1", "febf::1%eth0",
             "ff02::fb", "100.64.0.1", "100.127.255.255", "0.0.0.1", "0.255.255.255", "64:ff9b::10.0.0.1",
             "64:ff9b::7f00:1", "64:ff9b::100.64.0.1", "nonsense", "" })
        EXPECT_EQ(textOf(WebAddressSafe(address)),
            fmt::format("requests to private/internal address {} are not allowed", address));
    EXPECT_EQ(
        textOf(WebAddressSafe("::ffff:10.0.0.1")), "requests to private/internal address 10.0.0.1 are not allowed");
    for (auto const address : { "203.0.113.7", "126.255.255.255", "128.0.0.1", "172.32.0.1", "192.167.255.255",
             "100.63.255.255", "100.128.0.0", "224.0.1.1", "1.0.0.0", "64:ff9b::8.8.8.8", "2001:db8::1", "fec0::1",
             "ff0e::1", "::2", "::ffff:8.8.8.8" })
        EXPECT_EQ(textOf(WebAddressSafe(address)), "") << address;
}

TEST(SearchResults, AreReadFromThePage)
{
    auto const results = extractDDGResults(R"(<html><body>
        <a class="result__a" href="//duckduckgo.com/l/?uddg=https%3A%2F%2Fexample.org%2Ftea%3Fa%3D1&rut=9"> Green <b>tea</b></a>
        <a class="result__snippet" href="https://example.org/tea">not a result</a>
        <a class="result__a" href="https://example.org/empty"> </a>
        <a class="result__a">no address</a>
        <div><A CLASS='large	result__a' HREF='HTTPS://example.org/b c'>Black &amp; white</A></div>
        <a class="result__a" href="https://example.org/late">late</a>)",
        2);
    EXPECT_THAT(*results,
        ::testing::ElementsAre(SearchResult { "Green tea", "https://example.org/tea?a=1" },
            SearchResult { "Black & white", "https://example.org/b%20c" }));
    EXPECT_TRUE(extractDDGResults("", 5)->empty());

    std::string deep;
    for (int i = 0; i < 50'000; ++i)
        deep += "<div>";
    EXPECT_EQ(extractDDGResults(deep + "<a class=result__a href=http://x>x</a>", 5)->size(), 1u);
}

// Links nest inside SVG, so each of these contains all that follow.
TEST(SearchResults, AreFoundAfterNestedLinksWithoutATitle)
{
    std::string page = "<svg>";
    for (int i = 0; i < 40'000; ++i)
        page += "<a class=result__a><a class=result__a href=http://x>";
    auto const start = std::clock();
    EXPECT_THAT(*extractDDGResults(page + "</svg><a class=result__a href=http://y>y</a>", 5),
        ::testing::ElementsAre(SearchResult { "y", "http://y" }));
    EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC);
}

TEST(SearchResults, UnwrapRedirectLinks)
{
    struct {
        char const* link;
        char const* target;
    } const cases[] = {
        { "", "" },
        { "//duckduckgo.com/l/?x=1&uddg=ftp%3A%2F%2Fa%2Fb+c", "ftp://a/b c" },
        { "https://duckduckgo.com/l/?uddg=", "https://duckduckgo.com/l/?uddg=" },
        { "/l/?uddg=https%3A%2F%2Fa", "https://a" },
        { "https://a/%41?b=%20#c", "https://a/%41?b=%20#c" },
        { "javascript:alert(1)", "" },
        { "/html/?q=next", "" },
        { "http://[::1", "" },
    };
    for (auto const& [link, target] : cases)
        EXPECT_EQ(unwrapDDGRedirect(link), target) << link;
}

} // namespace
} // namespace zelvik
