// A local HTTP/1.1 server. Each connection has its own thread, because a request may take hours.
#pragma once

#include "net/http.h"
#include "platform/files.h"

namespace zelvik {
class Listener;
class Log;
}

namespace zelvik::http {

// Which users of this computer a server serves.
enum class Peers {
    AnyUser,
    SameUser, // and root. Checked once per connection; any other one gets 403 "forbidden" and is closed.
};

class Server {
public:
    // Listens on 127.0.0.1; port 0 takes a free one. Connections wait until serve() is called.
    static Result<std::unique_ptr<Server>> listen(int port, Handler handler, Log& log, Peers = Peers::AnyUser);
    // Listens on a Unix socket; see Listener::open(). Serves 64 connections at a time; further ones wait.
    static Result<std::unique_ptr<Server>> listen(Path const& socket, Handler handler, Log& log);
    ~Server(); // shutdown() without a grace period

    int port() const; // 0 for a Unix socket

    // Serves until shutdown() and returns as soon as that begins.
    Result<> serve();

    // Call this from another thread than serve(). Stops accepting, closes idle connections, cancels streams and
    // taken-over connections immediately, and gives other requests the grace period to finish before cancelling them
    // and closing their connections. Returns when all handlers have returned, or one second after that cancellation:
    // what a handler that still runs uses must then stay alive.
    void shutdown(Duration grace);

private:
    struct State;
    static Result<std::unique_ptr<Server>> listen(Listener, Handler, Log&, Peers);
    explicit Server(std::shared_ptr<State>);
    std::shared_ptr<State> state_; // shared with the connections' threads
};

} // namespace zelvik::http
