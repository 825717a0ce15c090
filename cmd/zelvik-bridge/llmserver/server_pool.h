// What the managers of llama-server and whisper-server share: servers are started on demand, reused while they accept
// connections, and stopped after five idle minutes.
#pragma once

#include "base/clock.h"
#include "base/keyed_lock.h"
#include "base/tasks.h"
#include "llmserver/endpoint.h"
#include "llmserver/engine.h"

#include <map>

namespace zelvik::llmserver {

class runningServer;
struct ServerLaunch;

enum class serverMode { Chat, Embedding, Speech };

// Thread-safe. Servers start one at a time; a start delays only other starts and the stop functions. A pool that never
// starts a server has no thread.
class ServerPool {
public:
    struct Key {
        std::string modelID;
        serverMode mode;
        auto operator<=>(Key const&) const = default;
    };

    ServerPool(Tasks&, Log&, Clock&);
    ~ServerPool(); // calls Shutdown()

    // Returns the server of this key. If there is none, or it has died or uses another engine, `prepare` is called and
    // a new one is started. The context limits the wait, not the server's life.
    Result<Endpoint> ensureRunning(
        Context const&, Key const&, Engine, std::function<Result<ServerLaunch>()> const& prepare);

    // The server of this key if it accepts connections, on whatever engine.
    std::optional<Endpoint> running(Key const& key) { return reuse(key, std::nullopt); }

    void Touch(std::string_view modelID);
    void KeepWarm(Duration);
    bool IsWarm(std::string_view modelID) const;
    void stop(std::optional<serverMode>); // the servers of that mode, or all
    void Shutdown();

private:
    struct Usage;
    struct Entry {
        std::unique_ptr<runningServer> server;
        Engine engine;
        std::shared_ptr<Usage> usage; // shared with the holds, which may outlive the pool
    };

    Result<KeyedLock::Guard> lockStarts(Context const& context) { return startLock_.acquire(context, ""); }
    std::optional<Endpoint> reuse(Key const&, std::optional<Engine>);
    Result<Endpoint> start(Context const&, Key const&, Engine, std::function<Result<ServerLaunch>()> const& prepare);
    void stopIf(std::function<bool(Key const&, Entry const&)> const&); // the function runs under mutex_
    void idleSweeper(Context const&);
    void sweepOnce();

    Tasks& tasks_;
    Log& log_;
    Clock& clock_;
    Cancellation shutdown_ { Context::background() };

    // Held during a start, and by stop() and Shutdown(). Taken before mutex_. It has one key; unlike a mutex, its wait
    // can be cancelled.
    KeyedLock startLock_;
    Task sweeper_; // guarded by startLock_

    mutable std::mutex mutex_; // guards the fields below; never held while waiting
    std::map<Key, Entry> servers_;
    SteadyTime keepWarmUntil_ {};
};

} // namespace zelvik::llmserver
