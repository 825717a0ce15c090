// The one table of the AI providers that this bridge can run turns on.
#pragma once

#include "base/tasks.h"

#include <map>
#include <memory>
#include <optional>
#include <shared_mutex>
#include <string>
#include <vector>

namespace zelvik::runtime {

struct AdapterHealth {
    std::string State; // "ready" when turns can run
    std::string Version;
    std::string Message;
};

struct ProviderInstance {
    std::string ID;
    std::string Provider;
    std::string AdapterID;
    std::string Transport;
    std::string Location;
    std::vector<std::string> Models;
    AdapterHealth Health;
};

class Adapter {
public:
    virtual ~Adapter() = default;

    // Asked anew whenever somebody wants to know; may take as long as the context allows. Safe from several threads.
    virtual Result<ProviderInstance> Describe(Context const&) = 0;
    virtual Result<> Close() { return {}; }
};

struct aiRuntimeInstanceSnapshot {
    std::string ID;
    AdapterHealth Health;
    std::optional<ProviderInstance> Instance; // none when the adapter could not be described
    std::optional<Error> Err;
};

class localAIRuntimeRegistry {
public:
    explicit localAIRuntimeRegistry(Log& log)
        : describing_(Context::background(), log)
    {
    }

    // Files the adapter under the id it describes itself with; one that was filed there before is replaced.
    Result<> Register(Context const&, std::shared_ptr<Adapter>);

    // One entry for each adapter, by id. All are asked at once; one that gives no answer before the context ends is
    // told as unavailable, and so is one that fails.
    std::vector<aiRuntimeInstanceSnapshot> Snapshot(Context const&);

    // Empties the table and closes every adapter. Gives the first failure. The table can be filled again.
    Result<> Close();

private:
    std::shared_mutex mutex_; // guards adapters_; never held while an adapter is called
    std::map<std::string, std::shared_ptr<Adapter>> adapters_;
    Tasks describing_;
};

} // namespace zelvik::runtime
