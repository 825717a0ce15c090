/*
 * Checks the head parser and the header writer with literal texts. The first test follows one
 * request with an absolute target through the parsed fields. The second runs a table of small
 * heads, accepted and refused, and compares the status that the parser would answer with. The last
 * one writes a header value that contains line breaks.
 */
#include "net/http_head.h"

#include <gtest/gtest.h>

namespace zelvik::http {
namespace {

TEST(RequestHead, IsParsed)
{
    // The Host header contradicts the target, and the escapes in both parts show that the path is
    // decoded while the query isn't.
    auto const head = parseRequestHead("POST http://Example:80/a%20b%2Fc?x=%20 HTTP/1.1\r\n"
                                       "Host: other\r\n"
                                       "X-Blanks: \t two words \t\r\n"
                                       "Connection: Keep-Alive, Upgrade\r\n"
                                       "Content-Length: 12\r\n\r\n");
    // Ends the test on failure, since the lines below dereference the result.
    ASSERT_TRUE(head) << head.error().text();
    EXPECT_EQ(head->request.method, "POST");
    EXPECT_EQ(head->request.path, "/a b/c");
    EXPECT_EQ(head->request.query, "x=%20");
    EXPECT_EQ(head->request.headers.get("host"), "Example:80") << "the target's own host wins";
    EXPECT_EQ(head->request.headers.get("x-blanks"), "two words");
    EXPECT_TRUE(headerHasToken(head->request.headers, "connection", "upgrade"));
    EXPECT_FALSE(headerHasToken(head->request.headers, "connection", "close"));
    EXPECT_EQ(head->length, 12U);
    EXPECT_TRUE(head->persistent);
}

TEST(RequestHead, IsRefusedWhenAmbiguous)
{
    // Added to most rows, since an HTTP/1.1 request without it is refused with 400 anyway, which
    // would hide what the row is about.
    std::string const host = "Host: x\r\n";
    struct Case {
        std::string line;
        std::string headers;
        int status; // 0: accepted
    };
    // The accepted rows come first, then request lines and Host, header syntax, and last body
    // lengths and Expect. The headers of a row must end with their own line break, because the
    // loop adds just the empty line.
    for (auto const& [line, headers, status] : std::initializer_list<Case> {
             { "GET / HTTP/1.1", host, 0 },
             { "GET / HTTP/1.0", "", 0 },
             { "OPTIONS * HTTP/1.1", host, 0 },
             { "GET http://x HTTP/1.1", host, 0 },
             { "GET / HTTP/1.1", host + "Transfer-Encoding: Chunked\r\n", 0 },
             { "GET / HTTP/1.1", host + "Empty:\r\n", 0 },

             { "GET / HTTP/1.1", "", 400 },
             { "GET / HTTP/1.1", host + host, 400 },
             { "GET /", "", 400 },
             { "GET  / HTTP/1.1", host, 400 },
             { "GET / x HTTP/1.1", host, 400 },
             { "G(T / HTTP/1.1", host, 400 },
             { " GET / HTTP/1.1", host, 400 },
             { "GET / HTTP/2.0", host, 505 },
             { "GET * HTTP/1.1", host, 400 },
             { "GET x HTTP/1.1", host, 400 },
             { "GET ftp://x/ HTTP/1.1", host, 400 },
             { "CONNECT x:80 HTTP/1.1", host, 400 },
             { "GET /%00 HTTP/1.1", host, 400 },
             { "GET /%4 HTTP/1.1", host, 400 },
             { "GET /%-1 HTTP/1.1", host, 400 },
             { "GET /\x01 HTTP/1.1", host, 400 },

             { "GET / HTTP/1.1", host + "No colon\r\n", 400 },
             { "GET / HTTP/1.1", host + ": no name\r\n", 400 },
             { "GET / HTTP/1.1", host + "Name : x\r\n", 400 },
             { "GET / HTTP/1.1", host + "Name: x\r\n folded\r\n", 400 },
             { "GET / HTTP/1.1", host + "Name: a\nOther: b\r\n", 400 },
             { "GET / HTTP/1.1", host + "Name: a\rb\r\n", 400 },

             { "POST / HTTP/1.1", host + "Content-Length: 1\r\nContent-Length: 1\r\n", 400 },
             { "POST / HTTP/1.1", host + "Content-Length: 1, 1\r\n", 400 },
             { "POST / HTTP/1.1", host + "Content-Length: +1\r\n", 400 },
             { "POST / HTTP/1.1", host + "Content-Length: -1\r\n", 400 },
             { "POST / HTTP/1.1", host + "Content-Length:\r\n", 400 },
             { "POST / HTTP/1.1", host + "Content-Length: 99999999999999999999\r\n", 400 },
             { "POST / HTTP/1.1", host + "Content-Length: 1\r\nTransfer-Encoding: chunked\r\n", 400 },
             { "POST / HTTP/1.0", "Transfer-Encoding: chunked\r\n", 400 },
             { "POST / HTTP/1.1", host + "Transfer-Encoding: gzip, chunked\r\n", 501 },
             { "POST / HTTP/1.1", host + "Transfer-Encoding: chunked\r\nTransfer-Encoding: chunked\r\n", 501 },
             { "POST / HTTP/1.1", host + "Expect: wonders\r\n", 417 },
         }) {
        auto const head = parseRequestHead(line + "\r\n" + headers + "\r\n");
        // One number covers both outcomes, so a row also fails when its request is refused with
        // the wrong status.
        EXPECT_EQ(head ? 0 : head.error().code(), status) << line << "\n" << headers;
    }
}

TEST(ReplyHead, PreventsHeaderInjection)
{
    std::string head;
    appendHeader(head, "X-Name", "a\r\n\r\nbody");
    // The four characters of the two line breaks become four spaces; the break at the end is the
    // one that appendHeader() adds.
    EXPECT_EQ(head, "X-Name: a    body\r\n");
}

} // namespace
} // namespace zelvik::http
