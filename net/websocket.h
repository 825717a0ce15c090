// WebSockets, both ends.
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

    // The next message; pings are answered on the way. Cause::Closed when the connection is over, with the peer's close
    // code as code(). What has arrived comes first, also when the context has ended, as a request's does when its
    // client leaves. A later call goes on where this one stopped. One reader at a time.
    virtual Result<Message> receive(Context const&) = 0;
    // Safe beside a reader and other senders; fails when the peer takes nothing for the send limit, and the connection
    // is then over.
    virtual Result<> sendText(std::string_view) = 0;
    virtual Result<> sendBinary(std::string_view) = 0;
    // Sends the close frame, once, and nothing after it. Code 0 sends one without code and reason. A reader goes on
    // until the peer has closed too.
    virtual void close(int code, std::string_view reason) = 0;
};

struct WebSocketOptions {
    std::size_t messageLimit = 1 << 20; // a longer message closes with 1009
    Duration sendTimeout = std::chrono::seconds(30);
};

// Only ws:// addresses of this computer. Errors never hold the address, which may carry a secret. A server that refuses
// is an error with Cause::HttpStatus.
Result<std::unique_ptr<WebSocket>> connectWebSocket(
    Context const&, std::string_view url, WebSocketOptions options = {});

// Answers the upgrade, or refuses it with 403 when the origin is neither absent, the request's own host, nor one whose
// host matches a pattern without regard to case. A host includes its port, if the origin has one: "localhost" doesn't
// match "http://localhost:3001". A pattern may begin with "*". Whatever is refused has been answered.
Result<std::unique_ptr<WebSocket>> acceptWebSocket(
    Request&, Reply&, std::vector<std::string> const& originPatterns, WebSocketOptions options = {});

} // namespace zelvik::http
