// The raw socket after an upgrade, on the client or the server.
#pragma once

#include "net/http.h"
#include "platform/socket.h"

#include <algorithm>

namespace zelvik::http {

class SocketConnection final : public Connection {
public:
    // `received` holds the bytes that arrived with the handshake; they are read first.
    SocketConnection(std::shared_ptr<Socket> socket, std::string received)
        : socket_(std::move(socket))
        , received_(std::move(received))
    {
    }

    Result<std::size_t> read(char* buffer, std::size_t size, Context const& context) override
    {
        if (received_.empty())
            return socket_->read(buffer, size, context);
        auto const count = received_.copy(buffer, size);
        received_.erase(0, count);
        return count;
    }
    Result<> write(std::string_view bytes) override { return socket_->write({ bytes }); }
    void setWriteTimeout(Duration timeout) override { socket_->setWriteTimeout(timeout); }
    void finish() override { socket_->shutdownWrite(); }
    void close() override { socket_->shutdown(); }

private:
    std::shared_ptr<Socket> socket_;
    std::string received_;
};

} // namespace zelvik::http
