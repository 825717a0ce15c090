/*
 * Accepts connections on the thread that calls serve(), runs each accepted one on a thread of its
 * own, and uses one more thread to pass on hangups. These threads own State jointly with Server,
 * so it lives until the last of them ends. Its map registers the running connections:
 * State::start() adds one, State::serve() removes it, and shutdown() waits for the map to become
 * empty. Because start() checks stopping under the mutex that guards the map, no connection can
 * slip in once shutdown() has begun to collect them.
 */
#include "net/http_server.h"

#include "base/log.h"
#include "net/http_connection.h"
#include "platform/hangup_watch.h"
#include "platform/peer_user.h"
#include "platform/thread.h"

#include <array>
#include <condition_variable>
#include <optional>
#include <ranges>
#include <unordered_map>

namespace zelvik::http {

using namespace std::chrono_literals;

namespace {

// A container that opens more would use up the descriptors of this process.
constexpr std::size_t maxSocketConnections = 64;

// The length has to match the body: nine letters and a line break make 10.
constexpr std::string_view forbidden = "HTTP/1.1 403 Forbidden\r\nContent-Type: text/plain; charset=utf-8\r\n"
                                       "Content-Length: 10\r\nConnection: close\r\n\r\nforbidden\n";

} // namespace

struct Server::State : std::enable_shared_from_this<State> {
    State(Listener open, Handler requestHandler, Log& destination, Peers allowed)
        : listener(std::move(open))
        , handler(std::move(requestHandler))
        , log(destination)
        , peers(allowed)
    {
    }

    Result<> start(std::shared_ptr<ServedConnection>);
    void serve(std::uint64_t number);
    bool serves(Socket const&);
    void waitForRoom();
    void reportHangups();
    bool waitForHandlers(Duration timeout);
    std::shared_ptr<ServedConnection> find(std::uint64_t number);
    std::vector<std::shared_ptr<ServedConnection>> all();

    Listener listener;
    Handler const handler;
    Log& log;
    Peers const peers;
    // Set before listen() returns the server, so before serve() can read it.
    std::size_t maxConnections = SIZE_MAX;
    // Used just by the thread in Server::serve(), so it needs no lock.
    bool refusalLogged = false;
    HangupWatch hangups;
    Cancellation watching { Context::background() };

    std::mutex mutex; // guards the fields below
    std::condition_variable changed;
    std::unordered_map<std::uint64_t, std::shared_ptr<ServedConnection>> connections; // by number
    std::uint64_t lastNumber = 0;
    bool stopping = false;
};

Result<> Server::State::start(std::shared_ptr<ServedConnection> connection)
{
    std::unique_lock lock(mutex);
    if (stopping)
        return fail(Error("the server is stopping", Cause::Closed));
    // Numbers aren't reused, so a late hangup report finds no connection instead of a newer one.
    auto const number = ++lastNumber;
    // Registered before the thread exists, because the thread looks its connection up by number.
    connections.emplace(number, connection);
    lock.unlock();

    auto const started = startSmallThread([self = shared_from_this(), number] { self->serve(number); });
    if (!started) {
        // No thread will remove this entry, and a retry adds the connection again under a new
        // number.
        lock.lock();
        connections.erase(number);
    }
    return started;
}

void Server::State::serve(std::uint64_t number)
{
    // An exception that left the thread would end the process. Caught here, it still lets the
    // entry be removed below.
    try {
        auto const connection = find(number);
        // Watched before the handler can run, so that a hangup during a request is noticed.
        if (auto const watched = hangups.add(connection->socket(), number))
            connection->serve(handler);
        else
            log("a connection was dropped: {}", watched.error().text());
    } catch (std::bad_alloc const&) { // drop this connection and keep serving the others
    }
    std::lock_guard lock(mutex);
    connections.erase(number);
    // Both waitForRoom() and waitForHandlers() wait on this variable, for different conditions, so
    // waking just one thread might wake the wrong one.
    changed.notify_all();
}

bool Server::State::serves(Socket const& client)
{
    if (peers == Peers::AnyUser)
        return true;
    auto const checked = checkPeerUser(client);
    // Only once, so that another user cannot flood the log. A closed peer is usually a harmless port check.
    if (!checked && !checked.error().is(Cause::Closed) && !std::exchange(refusalLogged, true))
        log("refused a connection: {}", checked.error().text());
    // A client whose user can't be determined is refused as well.
    return checked.has_value();
}

void Server::State::waitForRoom()
{
    std::unique_lock lock(mutex);
    // Without the check of stopping, a full server would sleep through the shutdown.
    changed.wait(lock, [&] { return stopping || connections.size() < maxConnections; });
}

void Server::State::reportHangups()
{
    for (;;) {
        auto const numbers = hangups.wait(watching.context());
        if (numbers.empty())
            return;
        for (auto const number : numbers) {
            // The connection may have ended since the report. The shared pointer keeps it alive
            // during the call, which runs without the mutex.
            if (auto const connection = find(number))
                connection->onDisconnect();
        }
    }
}

std::shared_ptr<ServedConnection> Server::State::find(std::uint64_t number)
{
    std::lock_guard lock(mutex);
    auto const found = connections.find(number);
    return found == connections.end() ? nullptr : found->second;
}

std::vector<std::shared_ptr<ServedConnection>> Server::State::all()
{
    // Copies the pointers, so that callers can stop connections without holding the mutex, which
    // the connections' threads need to unregister.
    std::lock_guard lock(mutex);
    auto const values = connections | std::views::values;
    return { values.begin(), values.end() };
}

bool Server::State::waitForHandlers(Duration timeout)
{
    std::unique_lock lock(mutex);
    // False if some are still running at the timeout. A timeout of zero just checks.
    return changed.wait_for(lock, timeout, [&] { return connections.empty(); });
}

Server::Server(std::shared_ptr<State> state)
    : state_(std::move(state))
{
}

Result<std::unique_ptr<Server>> Server::listen(int port, Handler handler, Log& log, Peers peers)
{
    return listen(TRY(Listener::open(port)), std::move(handler), log, peers);
}

Result<std::unique_ptr<Server>> Server::listen(Path const& socket, Handler handler, Log& log)
{
    auto listener = TRY(Listener::open(socket));
    auto server = TRY(listen(std::move(listener), std::move(handler), log, Peers::AnyUser));
    server->state_->maxConnections = maxSocketConnections;
    return server;
}

Result<std::unique_ptr<Server>> Server::listen(Listener listener, Handler handler, Log& log, Peers peers)
{
    auto state = std::make_shared<State>(std::move(listener), std::move(handler), log, peers);
    // This thread holds State as well, so State can't be freed before shutdown() cancels the
    // watching.
    TRY(startSmallThread([state] { state->reportHangups(); }));
    return std::unique_ptr<Server>(new Server(std::move(state)));
}

Server::~Server()
{
    // Returns at once if shutdown() was called before.
    shutdown(0s);
}

int Server::port() const
{
    return state_->listener.port();
}

Result<> Server::serve()
{
    // When descriptors, memory or threads run out, new clients wait until some are free.
    auto const withRetry = [&](auto attempt) {
        for (bool logged = false;;) {
            auto result = attempt();
            // Closed means that the server is stopping. Other failures are retried every 100 ms
            // and logged once per call.
            if (result || result.error().is(Cause::Closed))
                return result;
            if (!std::exchange(logged, true))
                state_->log("new connections have to wait: {}", result.error().text());
            (void)Context::background().sleep(100ms);
        }
    };
    // Other users get their response before they send anything. If their connections waited for a request, a thousand
    // of them would use up the descriptors of this process. The last ones stay open for a while, because closing one
    // that has sent something can destroy the response.
    std::array<std::optional<Socket>, 16> refused;
    // Counts on past the array's size: the 17th refusal gets slot 16 % 16 = 0 and closes the first
    // socket.
    std::size_t refusals = 0;
    for (;;) {
        // Before accept(), so that clients over the limit wait in the listener's queue and take no
        // descriptor here.
        state_->waitForRoom();
        auto client = withRetry([&] { return state_->listener.accept(); });
        if (!client)
            return {};
        if (!state_->serves(*client)) {
            (void)client->write({ forbidden });
            // Marks the end of the response while the socket itself stays open.
            client->shutdownWrite();
            refused[refusals++ % refused.size()].emplace(*std::move(client));
            continue;
        }
        // Created outside the retry, so that each attempt to start a thread uses the same client.
        auto const connection = std::make_shared<ServedConnection>(std::move(*client), state_->log);
        (void)withRetry([&] { return state_->start(connection); });
    }
}

void Server::shutdown(Duration grace)
{
    {
        std::lock_guard lock(state_->mutex);
        // A second caller returns without waiting for the first.
        if (std::exchange(state_->stopping, true))
            return;
    }
    state_->changed.notify_all();
    state_->listener.shutdown();
    // The list is complete, because start() now refuses new connections.
    for (auto const& connection : state_->all())
        connection->stopGracefully();
    if (!state_->waitForHandlers(grace)) {
        for (auto const& connection : state_->all())
            connection->stopNow();
        state_->waitForHandlers(1s);
    }
    // Last, so that hangups are still reported while handlers finish.
    state_->watching.cancel();
}

} // namespace zelvik::http
