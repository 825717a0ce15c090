// A WebSocket connection after the handshake.
#pragma once

#include "net/websocket.h"
#include "net/websocket_frame.h"

#include <condition_variable>
#include <mutex>

namespace zelvik::http {

class FramedConnection final : public WebSocket {
public:
    enum class Role { Server, Client }; // our side of the connection

    FramedConnection(Role, std::unique_ptr<Connection>, WebSocketOptions);

    Result<Message> receive(Context const&) override;
    Result<> sendText(std::string_view text) override { return send(Opcode::Text, text); }
    Result<> sendBinary(std::string_view bytes) override { return send(Opcode::Binary, bytes); }
    void close(int code, std::string_view reason) override;

private:
    Result<Frame> nextFrame(Context const&);
    Result<> check(Frame const&);
    std::string takePayload(Frame const&);
    Error handleClose(std::string_view payload);
    Result<> failConnection(int code, std::string_view reason);

    Result<> send(Opcode, std::string_view payload);
    Result<> writeFrame(Opcode, std::string_view payload);

    Role const role_;
    WebSocketOptions const options_;
    std::unique_ptr<Connection> const connection_;

    // Used only by the reading thread.
    std::string received_;            // not parsed yet
    std::optional<Message> message_;  // a fragmented message that is not complete yet
    std::optional<Error> closeError_; // set when reading has ended

    std::mutex mutex_; // guards the fields below
    std::condition_variable sendFinished_;
    bool sending_ = false; // a frame is being written; other senders wait
    bool closed_ = false;  // no frame may follow
};

} // namespace zelvik::http
