// What the managers of llama-server and whisper-server share: servers are started on demand, reused while they accept
// connections, and stopped after five idle minutes.
#pragma once

#include "base/clock.h"
#include "base/keyed_lock.h"
#include "base/tasks.h"
#include "base/usage.h"
#include "llmserver/endpoint.h"
#include "llmserver/engine.h"

#include <filesystem>
#include <map>

namespace zelvik::llmserver {

class runningServer;
struct ServerLaunch;

enum class serverMode { Chat, Embedding, Speech };

// How many threads a server may use: half of the cores, because two servers are often at work at once. With more
// threads than cores both become many times slower.
int serverThreads();

// Thread-safe. Servers of one mode start one at a time, and a start delays no other mode: who asks a chat model doesn't
// wait for the one that the search uses. A pool that never starts a server has no thread.
class ServerPool {
public:
    struct Key {
        std::string modelID;
        serverMode mode;
        auto operator<=>(Key const&) const = default;
    };

    ServerPool(Tasks&, Log&, Clock&);
    ~ServerPool(); // calls Shutdown()

    // What a server runs.
    struct Program {
        Engine engine;
        Path modelPath;
        std::function<Result<ServerLaunch>()> prepare;
    };

    // Returns the server of this key. If there is none, or it has died, uses another engine or has loaded another file,
    // a new one is started. The context limits the wait, not the server's life. Before a chat model is loaded, servers
    // that nobody uses are stopped: each holds gigabytes.
    Result<Endpoint> ensureRunning(Context const&, Key const&, Program const&);

    // The server of this key if it has loaded this file and accepts connections, on whatever engine.
    std::optional<Endpoint> running(Key const& key, Path const& modelPath)
    {
        return reuse(key, std::nullopt, modelPath);
    }

    void Touch(std::string_view modelID);
    void KeepWarm(Duration);
    bool IsWarm(std::string_view modelID) const;

    using Matches = std::function<bool(Key const&)>;

    // Stops the servers whose key matches. A start in progress is cancelled and fails with errServerStopped.
    void stop(Matches const&);

    // Stops those that nobody uses, and the others within a minute after their last use, unless they are needed again.
    void stopWhenUnused(Matches const&);

    void Shutdown();

private:
    // A model that is installed again under the same name is another file.
    struct ModelFile {
        explicit ModelFile(Path);
        bool isReplacedBy(ModelFile const&) const;

        Path path;
        bool exists = false;
        std::uintmax_t size = 0;
        std::filesystem::file_time_type time;
    };

    struct Entry {
        std::unique_ptr<runningServer> server;
        Engine engine;
        ModelFile file;
        std::shared_ptr<Usage> usage; // shared with the holds, which may outlive the pool
        bool stopsWhenUnused = false;
    };

    struct Start {
        Start(Key wanted, Context const& context)
            : key(std::move(wanted))
            , cancellation(context)
        {
        }

        Key const key;
        Cancellation cancellation;
        bool isStopped = false;       // guarded by the pool's mutex_, as the next
        bool stopsWhenUnused = false; // the server that it starts
    };

    Result<KeyedLock::Guard> lockStarts(Context const&, serverMode);
    std::optional<Endpoint> reuse(Key const&, std::optional<Engine>, Path const& modelPath);
    Result<Endpoint> start(Start const&, Program const&);
    void stopIf(std::function<bool(Key const&, Entry const&)> const&); // the function runs under mutex_
    void idleSweeper(Context const&);
    void sweepOnce();

    Tasks& tasks_;
    Log& log_;
    Clock& clock_;
    Cancellation shutdown_ { Context::background() };

    // Held during a start, and for all modes by Shutdown(). Taken before mutex_. Its keys are the modes; unlike a
    // mutex, its wait can be cancelled.
    KeyedLock startLock_;

    mutable std::mutex mutex_; // guards the fields below; never held while waiting
    Task sweeper_;             // only a start sets it
    std::map<Key, Entry> servers_;
    std::vector<std::weak_ptr<Start>> starts_; // also those that wait for startLock_
    SteadyTime keepWarmUntil_ {};
};

} // namespace zelvik::llmserver
