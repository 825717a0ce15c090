// The table of the AI providers that this bridge can run turns on.
#pragma once

#include "base/tasks.h"
#include "lib/airuntimeprotocol/adapter.h"
#include "runtime/errors.h"

#include <map>
#include <shared_mutex>

namespace zelvik::runtime {

struct aiRuntimeInstanceSnapshot {
    std::string ID;
    airuntimeprotocol::AdapterHealth Health;
    std::optional<airuntimeprotocol::ProviderInstance> Instance; // empty when the adapter could not be described
    std::optional<Error> Err;
};

struct ResolvedAdapter {
    std::shared_ptr<airuntimeprotocol::Adapter> adapter;
    airuntimeprotocol::ProviderInstance instance;
};

// Thread-safe. Descriptors are never cached: every call asks the adapters again.
class localAIRuntimeRegistry {
public:
    explicit localAIRuntimeRegistry(Log& log)
        : describing_(Context::background(), log)
    {
    }

    // Adds the adapter under the id of its descriptor. An earlier one with that id is replaced, but not closed.
    Result<> Register(Context const&, std::shared_ptr<airuntimeprotocol::Adapter>);

    // The same without asking the adapter, for one whose Describe() may have to start a tool first.
    void Register(std::string id, std::shared_ptr<airuntimeprotocol::Adapter>);

    // One entry for each adapter, sorted by id. The adapters are described in parallel; one that fails, or doesn't
    // answer before the context ends, is reported as unavailable.
    std::vector<aiRuntimeInstanceSnapshot> Snapshot(Context const&);

    // The descriptors of a snapshot, or the error of its first entry that has one.
    Result<std::vector<airuntimeprotocol::ProviderInstance>> Instances(Context const&);

    // Fails with errLocalRuntimeNotFound for an unknown id.
    Result<ResolvedAdapter> Resolve(Context const&, std::string_view id) const;

    // Removes and closes every adapter, and returns the first error. The registry can be filled again.
    Result<> Close();

private:
    mutable std::shared_mutex mutex_; // guards adapters_; never held while an adapter is called or destroyed
    std::map<std::string, std::shared_ptr<airuntimeprotocol::Adapter>, std::less<>> adapters_;
    Tasks describing_;
};

} // namespace zelvik::runtime
