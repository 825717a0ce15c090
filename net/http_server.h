// An HTTP/1.1 server for this computer only. Each connection has a thread of its own, because a request may take hours.
#pragma once

#include "net/http.h"

namespace zelvik {
class Log;
}

namespace zelvik::http {

// Which users of this computer a server serves.
enum class Peers {
    AnyUser,
    SameUser, // and root. Checked once per connection; requests on any other connection get 403 "forbidden".
};

class Server {
public:
    // Listens on 127.0.0.1; port 0 takes a free one. Connections wait until serve() is called.
    static Result<std::unique_ptr<Server>> listen(int port, Handler handler, Log& log, Peers = Peers::AnyUser);
    ~Server(); // as shutdown() without a grace

    int port() const;

    // Serves until shutdown() and returns as soon as that begins.
    Result<> serve();

    // From another thread than serve()'s. Accepts nothing more, closes idle connections, ends the contexts of streamed
    // replies and taken-over connections at once, and gives the other requests the time to finish; what is left then
    // has its context ended and its connection closed. Returns when every handler has returned, or a second after that:
    // a handler that still runs then goes on using what it was given.
    void shutdown(Duration grace);

private:
    struct State;
    explicit Server(std::shared_ptr<State>);
    std::shared_ptr<State> state_; // shared with the connections' threads
};

} // namespace zelvik::http
