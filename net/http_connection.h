// One connection of the HTTP server. Its requests are handled in sequence on the thread that calls serve().
#pragma once

#include "net/http_input.h"

#include <mutex>

namespace zelvik {
class Log;
}

namespace zelvik::http {

class ServedConnection {
public:
    // The header timeout is counted from the first byte of a request's headers; for the first request, from the start
    // of the connection. A handler's attempt to read the body fails when nothing arrives for the body timeout. The
    // client of an event stream is disconnected when a write makes no progress for the event write timeout, so that it
    // cannot block the work that it is watching.
    ServedConnection(Socket, Log&, Duration headerTimeout = std::chrono::seconds(5),
        Duration eventWriteTimeout = std::chrono::seconds(15), Duration bodyTimeout = std::chrono::minutes(1));

    void serve(Handler const&); // returns when the connection is closed
    Socket const& socket() const { return *socket_; }

    // Called from other threads.
    void onDisconnect();   // cancels the current request
    void stopGracefully(); // accepts no further request; cancels the current one only if it is a stream
    void stopNow();

private:
    class SocketReply;

    bool serveNext(Handler const&, Context const& firstByte);
    Result<RequestHead> receiveHead(Context const& firstByte);
    void refuse(Error const&);
    void handle(Handler const&, Request&, SocketReply&);

    Context beginRequest();
    void markStreaming(); // the current request is a stream
    bool endRequest();    // false if the connection must be closed

    std::shared_ptr<Socket> const socket_; // shared with a handler that takes the connection over
    Log& log_;
    Duration const headerTimeout_;
    Duration const eventWriteTimeout_;
    Duration const bodyTimeout_;
    Input input_;

    std::mutex mutex_;                      // guards the fields below
    std::shared_ptr<Cancellation> request_; // the current request
    bool isStream_ = false;
    bool disconnected_ = false;
    bool stopping_ = false;
};

} // namespace zelvik::http
