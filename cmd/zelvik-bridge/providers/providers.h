// Fills the adapter registry with the AI providers of this desktop.
#pragma once

#include "core/config_file.h"
#include "runtime/adapter_registry.h"

#include <mutex>

namespace zelvik::llmserver {
class LocalModels;
}

namespace zelvik::providers {

class Providers {
public:
    // Turns run as tasks of `tasks`.
    Providers(ConfigStore const&, std::string_view installId, llmserver::LocalModels&, runtime::localAIRuntimeRegistry&,
        Tasks& tasks, Log&, Clock& = systemClock());

    // Registers the providers; for the daemon only. A failure is logged, and the daemon runs without them.
    void start();

    // After a change of account or of the development environment: closes all providers and registers them again.
    Result<> refreshManagedAIRuntimeProviders();

    // Ends a registration in progress and refuses later ones, so that the registry stays empty once it is closed.
    void stop();

private:
    Result<> bootstrapManagedAIRuntimeProviders(); // needs mutex_
    void registerManagedProvider(std::shared_ptr<airuntimeprotocol::Adapter>);

    ConfigStore const& config_;
    std::string const runnerID_;
    llmserver::LocalModels& models_;
    runtime::localAIRuntimeRegistry& registry_;
    Tasks& tasks_;
    Log& log_;
    Clock& clock_;
    Cancellation lifetime_ { Context::background() };

    std::mutex mutex_; // held through a whole registration; guards what follows
    // These two hold nothing of an account. They are kept over a refresh, so a running turn can still be interrupted.
    std::shared_ptr<airuntimeprotocol::Adapter> cloud_;
    std::shared_ptr<airuntimeprotocol::Adapter> local_;
};

} // namespace zelvik::providers
