// What every feature that runs AI turns needs: the providers, the ledger and the cloud's permission.
#pragma once

#include "runtime/adapter_registry.h"
#include "runtime/ledger.h"
#include "runtime/offline_grant.h"

namespace zelvik::runtime {

struct Runtime {
    Runtime(localAIRuntimeStore& store, std::string_view installId, Log& log, Clock const& timeSource = systemClock())
        : registry(log)
        , ledger(store)
        , grants(installId, timeSource)
        , clock(timeSource)
    {
    }

    // Closes the adapters, which ends their processes.
    void stop() { (void)registry.Close(); }

    localAIRuntimeRegistry registry;
    localAIRuntimeStore& ledger;
    OfflineGrants const grants;
    Clock const& clock;
};

} // namespace zelvik::runtime
