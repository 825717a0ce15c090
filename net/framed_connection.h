// A connection on which WebSocket messages are exchanged, once the handshake is over.
#pragma once

#include "net/websocket.h"
#include "net/websocket_frame.h"

#include <condition_variable>
#include <mutex>

namespace zelvik::http {

class FramedConnection final : public WebSocket {
public:
    enum class End { Server, Client }; // which one we are

    FramedConnection(End, std::unique_ptr<Connection>, WebSocketOptions);

    Result<Message> receive(Context const&) override;
    Result<> sendText(std::string_view text) override { return send(Opcode::Text, text); }
    Result<> sendBinary(std::string_view bytes) override { return send(Opcode::Binary, bytes); }
    void close(int code, std::string_view reason) override;

private:
    Result<Frame> nextFrame(Context const&);
    Result<> check(Frame const&);
    std::string takePayload(Frame const&);
    Error answerClose(std::string_view payload);
    Result<> giveUp(int code, std::string_view why);

    Result<> send(Opcode, std::string_view payload);
    Result<> writeFrame(Opcode, std::string_view payload);

    End const end_;
    WebSocketOptions const options_;
    std::unique_ptr<Connection> const connection_;

    // The reader's.
    std::string received_;           // and not used yet
    std::optional<Message> message_; // of which parts are still to come
    std::optional<Error> over_;      // why there is nothing more to read

    std::mutex mutex_; // guards what follows
    std::condition_variable turn_;
    bool sending_ = false; // a frame is being written, and others wait for their turn
    bool closed_ = false;  // no frame may follow
};

} // namespace zelvik::http
