// One client of the HTTP server: its requests, one after the other, on the thread that calls serve().
#pragma once

#include "net/http_input.h"

#include <mutex>

namespace zelvik {
class Log;
}

namespace zelvik::http {

class ServedConnection {
public:
    // All the headers of a request must come within the given time, counted from its first byte. A new connection must
    // bring its first request in that time.
    ServedConnection(Socket, Log&, Duration headTime = std::chrono::seconds(5));

    void serve(Handler const&); // returns when the connection is over
    Socket const& socket() const { return *socket_; }

    // From other threads.
    void clientLeft(); // ends the context of the request that is under way
    void stopSoon();   // takes no further request; the context of a stream ends now, that of another request doesn't
    void stopNow();

private:
    class SocketReply;

    bool serveNext(Handler const&, Context const& firstByte);
    Result<RequestHead> receiveHead(Context const& firstByte);
    void refuse(Error const&);
    void handle(Handler const&, Request&, SocketReply&);

    Context beginRequest();
    void becomeEndless(); // the request under way is a stream
    bool endRequest();    // false when no other may follow

    std::shared_ptr<Socket> const socket_; // shared with a handler that takes the connection over
    Log& log_;
    Duration const headTime_;
    Input input_;

    std::mutex mutex_;                      // guards what follows
    std::shared_ptr<Cancellation> request_; // the one under way
    bool endless_ = false;
    bool clientLeft_ = false;
    bool stopping_ = false;
};

} // namespace zelvik::http
