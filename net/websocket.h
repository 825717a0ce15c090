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

    // The next message; pings are answered on the way. Cause::Closed when the peer closed or left. One reader at a
    // time.
    virtual Result<Message> receive(Context const&) = 0;
    // Safe beside a reader and other senders; fails when the peer takes nothing for the send limit.
    virtual Result<> sendText(std::string_view) = 0;
    virtual Result<> sendBinary(std::string_view) = 0;
    // Sends the close frame, once, and lets the connection go. Code 0 sends none.
    virtual void close(int code, std::string_view reason) = 0;
};

struct WebSocketOptions {
    std::size_t messageLimit = 1 << 20; // a longer message closes with 1009
    Duration sendLimit = std::chrono::seconds(30);
};

// Only ws:// addresses. Errors never hold the address, which may carry a secret.
Result<std::unique_ptr<WebSocket>> connectWebSocket(
    Context const&, std::string const& url, WebSocketOptions options = {});

// Answers the upgrade, or refuses it with 403 when the origin is neither absent, the request's own host, nor one whose
// host (with its port, if the pattern has one) matches a pattern without regard to case. A pattern may begin with "*".
Result<std::unique_ptr<WebSocket>> acceptWebSocket(
    Request&, Reply&, std::vector<std::string> const& originPatterns, WebSocketOptions options = {});

} // namespace zelvik::http
