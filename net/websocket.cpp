/*
 * Performs both sides of the WebSocket handshake over HTTP/1.1, then hands the connection to a
 * FramedConnection that carries the messages. The server side checks the headers, the version, the
 * key and the origin in turn and answers the first failure with an error. The client side parses
 * the address, connects and checks which user runs the server before it sends its request. Both
 * sides compute the accept key from the client's key, one to send it and the other to compare it.
 */
#include "net/websocket.h"

#include "base/crypto.h"
#include "base/number.h"
#include "base/text.h"
#include "net/framed_connection.h"
#include "net/http_input.h"
#include "net/socket_connection.h"
#include "platform/peer_user.h"

#include <algorithm>

namespace zelvik::http {

namespace {

// The value of Sec-WebSocket-Accept for a client's key.
std::string acceptKeyFor(std::string_view key)
{
    // The constant is fixed by RFC 6455. The hash shows that the server understood the handshake;
    // it protects no secret.
    return crypto::base64(crypto::sha1(std::string(key) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11"));
}

bool originAllowed(Request const& request, std::vector<std::string> const& patterns)
{
    auto const origin = request.headers.get("Origin");
    // Browsers send an Origin with each WebSocket handshake, so a request without one comes from
    // another kind of client.
    if (origin.empty())
        return true;
    auto const scheme = origin.find("://");
    if (scheme == std::string_view::npos)
        return false;
    auto const host = text::toLower(origin.substr(scheme + 3));
    return text::equalsIgnoringCase(host, request.headers.get("Host"))
        || std::ranges::any_of(patterns, [&](std::string const& pattern) {
               // The pattern "*.wiki.example:8000" leaves the suffix ".wiki.example:8000", which
               // matches "team.wiki.example:8000" but not "wiki.example:8000", as that lacks the
               // dot.
               return pattern.starts_with('*') ? host.ends_with(text::toLower(pattern.substr(1)))
                                               : text::equalsIgnoringCase(host, pattern);
           });
}

} // namespace

Result<std::unique_ptr<WebSocket>> acceptWebSocket(
    Request& request, Reply& reply, std::vector<std::string> const& originPatterns, WebSocketOptions options)
{
    auto const refuse = [&](int status, std::string_view reason) {
        writePlainError(reply, status, reason);
        return fail(Error(std::string(reason), Cause::HttpStatus, status));
    };
    if (request.method != "GET" || !headerHasToken(request.headers, "Connection", "upgrade")
        || !headerHasToken(request.headers, "Upgrade", "websocket")) {
        reply.headers.set("Connection", "Upgrade");
        reply.headers.set("Upgrade", "websocket");
        return refuse(426, "this address takes WebSockets only");
    }
    if (request.headers.get("Sec-WebSocket-Version") != "13") {
        reply.headers.set("Sec-WebSocket-Version", "13");
        return refuse(426, "unsupported WebSocket version");
    }
    auto const key = request.headers.get("Sec-WebSocket-Key");
    if (auto const bytes = crypto::decodeBase64(key); !bytes || bytes->size() != 16)
        return refuse(400, "malformed WebSocket key");
    if (!originAllowed(request, originPatterns))
        return refuse(403, "origin not allowed");

    // The checks come before this line because refuse() needs the reply to send its error.
    auto connection = TRY(reply.takeOver());
    std::string head = "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n";
    appendHeader(head, "Sec-WebSocket-Accept", acceptKeyFor(key));
    TRY(connection->write(head + "\r\n"));
    return std::make_unique<FramedConnection>(FramedConnection::Role::Server, std::move(connection), options);
}

Result<std::unique_ptr<WebSocket>> connectWebSocket(
    Context const& context, std::string_view url, WebSocketOptions options)
{
    constexpr std::string_view scheme = "ws://";
    // Without a path or query the search gives npos, which becomes the end of the address.
    auto const hostEnd = std::min(url.find_first_of("/?", scheme.size()), url.size());
    // Must come before the substr() calls, which throw if the address is shorter than the scheme.
    // Refusing spaces and control characters keeps a line break in the address from adding headers
    // to the request below.
    if (!url.starts_with(scheme) || std::ranges::any_of(url, [](unsigned char c) { return c <= ' ' || c == 0x7F; }))
        return fail("not a ws:// address");
    auto const authority = url.substr(scheme.size(), hostEnd - scheme.size());
    auto const target = url.substr(hostEnd);
    auto const colon = std::min(authority.find(':'), authority.size());
    // The number must fit 16 bits, so 99999 is malformed.
    auto const port = text::toNumber<std::uint16_t>(colon == authority.size() ? "80" : authority.substr(colon + 1));
    if (!port)
        return fail("malformed port");

    auto const socket
        = std::make_shared<Socket>(TRY(Socket::connect(context, std::string(authority.substr(0, colon)), *port)));
    // Must precede the request, since the address in it may hold a secret.
    TRY(checkServerUser(socket->descriptor()));
    socket->setWriteTimeout(options.sendTimeout);
    auto const key = crypto::base64(TRY(crypto::randomBytes(16)));
    // A target of "?a=1" or an empty one gets a slash in front, as a request line needs a path.
    TRY(socket->write({ fmt::format("GET {}{} HTTP/1.1\r\nHost: {}\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n"
                                    "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: {}\r\n\r\n",
        target.starts_with('/') ? "" : "/", target, authority, key) }));

    Input input(*socket);
    auto const text = TRY(within("handshake", input.until("\r\n\r\n", maxHeadSize, context)));
    auto const head = TRY(within("handshake", parseResponseHead(text)));
    if (head.status != 101) {
        return fail(Error(fmt::format("the server answered {} {}", head.status, reasonPhrase(head.status)),
            Cause::HttpStatus, head.status));
    }
    if (head.headers.get("Sec-WebSocket-Accept") != acceptKeyFor(key))
        return fail("the server speaks no WebSocket");
    // The server may send its first frames together with the response. What follows the head is
    // passed on to be read before the socket.
    input.take(text.size());
    return std::make_unique<FramedConnection>(
        FramedConnection::Role::Client, std::make_unique<SocketConnection>(socket, input.takeAll()), options);
}

} // namespace zelvik::http
