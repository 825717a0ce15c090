// WebSocket client and server.
#pragma once

#include "net/http.h"

namespace zelvik::http {

class WebSocket {
public:
    struct Message {
        bool binary = false;
        std::string data;
    };

    virtual ~WebSocket() = default;

    // Returns the next message, and answers pings meanwhile. Fails with Cause::Closed when the connection is closed,
    // with the peer's close code as code(). Messages that have already arrived are returned even if the context has
    // ended (a request's context ends when its client disconnects). After a timeout the call can be repeated. One
    // reader at a time.
    virtual Result<Message> receive(Context const&) = 0;
    // Thread-safe. If the peer reads nothing for the send timeout, these fail and close the connection.
    virtual Result<> sendText(std::string_view) = 0;
    virtual Result<> sendBinary(std::string_view) = 0;
    // Sends the close frame, once; nothing can be sent after it. Code 0 omits code and reason. receive() continues
    // until the peer has closed too.
    virtual void close(int code, std::string_view reason) = 0;
};

struct WebSocketOptions {
    std::size_t messageLimit = 1 << 20; // a longer message closes with 1009
    Duration sendTimeout = std::chrono::seconds(30);
};

// Only for ws:// URLs of this user's (or root's) servers on this computer. Errors never contain the URL, which may
// include a secret. A refused handshake is an error with Cause::HttpStatus.
Result<std::unique_ptr<WebSocket>> connectWebSocket(
    Context const&, std::string_view url, WebSocketOptions options = {});

// Completes the handshake. Responds 403 unless the origin is absent, is the request's own host, or has a host that
// matches a pattern, ignoring case. A host includes the origin's port: "localhost" doesn't match
// "http://localhost:3001". A pattern may begin with "*". When a request is refused, the response has already been sent.
Result<std::unique_ptr<WebSocket>> acceptWebSocket(
    Request&, Reply&, std::vector<std::string> const& originPatterns, WebSocketOptions options = {});

} // namespace zelvik::http
