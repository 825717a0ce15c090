/*
 * Checks headers, request parsing, reply writers and route matching without a network. Requests
 * are built from strings, and replies are kept in a RecordedReply whose status, headers and body
 * the tests then compare. The expected strings are exact, so even the order of headers and the
 * final line breaks are fixed here.
 */
#include "net/http.h"

#include <gtest/gtest.h>

namespace zelvik::http {
namespace {

TEST(Headers, AreCaseInsensitiveAndOrdered)
{
    Headers headers;
    headers.add("Set-Cookie", "a");
    headers.add("X-One", "1");
    // A second name that differs only in case is kept as another entry; get() returns the first
    // one, and set() later replaces both with one entry at the end.
    headers.add("set-cookie", "b");
    EXPECT_EQ(headers.get("SET-COOKIE"), "a");
    EXPECT_TRUE(headers.has("x-one"));
    headers.set("Set-Cookie", "c");
    std::string all;
    for (auto const& [name, value] : headers)
        all += name + "=" + value + ";";
    EXPECT_EQ(all, "X-One=1;Set-Cookie=c;");
    headers.remove("set-cookie");
    EXPECT_FALSE(headers.has("Set-Cookie"));
    // A missing header also reads as an empty string, so only has() can tell it from an empty
    // value.
    EXPECT_EQ(headers.get("Set-Cookie"), "");
}

TEST(Request, ParsesItsTarget)
{
    // The query is split before it is decoded, so %26 ends up inside the value of x instead of
    // starting a new parameter. The malformed %zz stays as it is, the first of two x values wins,
    // and names are decoded too: p%61d is pad.
    Request const request("GET", "/a%20b/%zz?x=1%262&y=a+b&x=3&flag&p%61d=%C3%A9");
    EXPECT_EQ(request.path, "/a b/%zz");
    EXPECT_EQ(request.queryValue("x"), "1&2");
    EXPECT_EQ(request.queryValue("y"), "a b");
    EXPECT_EQ(request.queryValue("flag"), "");
    EXPECT_EQ(request.queryValue("pad"), "é");
    EXPECT_EQ(request.queryValue("none"), "");
}

TEST(Request, ReturnsItsBodyOnceAndUpToALimit)
{
    Request request("POST", "/", "12345");
    EXPECT_EQ(*request.body(5), "12345");
    // The first call took the body, so the second succeeds with nothing. The limit is inclusive: 5
    // bytes pass a limit of 5, and 6 give a 413.
    EXPECT_EQ(*request.body(), "");

    auto const tooLarge = Request("POST", "/", "123456").body(5);
    EXPECT_TRUE(tooLarge.error().is(Cause::HttpStatus));
    EXPECT_EQ(tooLarge.error().code(), 413);

    Request json("POST", "/", R"({"a": 1} trailing)");
    // Text after the first JSON value is ignored, but the whole body is used up.
    EXPECT_EQ(readJSON(json)->find("a")->integer(), 1);
    EXPECT_TRUE(readJSON(json).error().is(Cause::Syntax)) << "an empty body is not JSON";
}

TEST(Replies, HaveAContentTypeAndATrailingLineBreak)
{
    RecordedReply json;
    writeError(json, 400, "a < b");
    EXPECT_EQ(json.status(), 400);
    EXPECT_EQ(json.headers.get("content-type"), "application/json");
    EXPECT_EQ(json.body, "{\"error\":\"a \\u003c b\"}\n");

    RecordedReply plain;
    writePlainError(plain, 403, "forbidden");
    EXPECT_EQ(plain.headers.get("Content-Type"), "text/plain; charset=utf-8");
    EXPECT_EQ(plain.headers.get("X-Content-Type-Options"), "nosniff");
    EXPECT_EQ(plain.body, "forbidden\n");

    RecordedReply events;
    EXPECT_TRUE(writeSSE(events, "done", "{}"));
    // An empty event name leaves out the "event:" line.
    EXPECT_TRUE(writeSSE(events, "", "1"));
    EXPECT_EQ(events.status(), 200);
    EXPECT_EQ(events.body, "event: done\ndata: {}\n\ndata: 1\n\n");
    EXPECT_FALSE(events.takeOver());
}

TEST(Routes, MatchTheLongestPatternAndRedirectToTheCanonicalPath)
{
    Routes routes;
    for (std::string const pattern :
        { "/health", "/models/", "/models/install/", "/session", "/session/", "/runtime/session/" }) {
        // The handler replies with its own pattern, so the body shows which route was chosen.
        routes.handle(pattern, [pattern](Request&, Reply& reply) { reply.send(200, pattern); });
    }
    struct Case {
        char const* target;
        int status;
        char const* outcome; // the matching pattern, or the redirect target
    };
    // A pattern ending in a slash covers everything below it, others only themselves:
    // "/models/installed" is not below "/models/install/" and falls back to "/models/". Paths are
    // decoded and cleaned before the comparison, so %2e%2e climbs a level, while the Location is
    // encoded again and keeps the query unchanged.
    for (auto const& [target, status, outcome] : std::initializer_list<Case> {
             { "/health", 200, "/health" },
             { "/health/", 404, "404 page not found\n" },
             { "/", 404, "404 page not found\n" },
             { "/models/", 200, "/models/" },
             { "/models/a/b", 200, "/models/" },
             { "/models/install/x", 200, "/models/install/" },
             { "/models/installed", 200, "/models/" },
             { "/session", 200, "/session" },
             { "/session/1/stop", 200, "/session/" },
             { "/models/install", 301, "/models/install/" },
             { "/runtime/session?id=1&x=%20", 301, "/runtime/session/?id=1&x=%20" },
             { "//evil.example/x", 301, "/evil.example/x" },
             { "/models//a", 301, "/models/a" },
             { "/models/./a/../b/", 301, "/models/b/" },
             { "/../../health", 301, "/health" },
             { "/models/%2e%2e/health", 301, "/health" },
             { "/models//install", 301, "/models/install/" },
             { "/models//%0D%0AX:%3F%C3%A9", 301, "/models/%0D%0AX%3A%3F%C3%A9" },
             { "", 301, "/" },
         }) {
        Request request("GET", target);
        RecordedReply reply;
        routes.serve(request, reply);
        EXPECT_EQ(reply.status(), status) << target;
        EXPECT_EQ(status == 301 ? reply.headers.get("Location") : reply.body, outcome) << target;
    }

    // "/" was a 404 above; as the shortest pattern it now catches what no other one matches.
    routes.handle("/", [](Request&, Reply& reply) { reply.send(200, "root"); });
    Request request("GET", "/anything");
    RecordedReply reply;
    routes.serve(request, reply);
    EXPECT_EQ(reply.body, "root");
}

} // namespace
} // namespace zelvik::http
