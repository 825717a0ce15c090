// The status routes: liveness, build and account information, provider health and capabilities.
#pragma once

#include "api/route_table.h"
#include "core/build_stamps.h"
#include "core/config_file.h"
#include "core/device_state.h"
#include "runtime/adapter_registry.h"

#include <mutex>
#include <optional>

namespace zelvik::settings {

// Remembers the last summary that was logged, so that polling logs changes only.
class providerHealthLatch {
public:
    bool changed(std::string const& summary);

private:
    std::mutex mutex_; // guards last_
    std::optional<std::string> last_;
};

class StatusRoutes {
public:
    StatusRoutes(BuildStamps stamps, std::string runtime, ConfigStore const& config, DeviceState const& device,
        runtime::localAIRuntimeRegistry& registry, Log& log);

    void registerRoutes(api::RouteTable&);

private:
    void handleHealth(http::Request&, http::Reply&);
    void handleProviderHealth(http::Request&, http::Reply&);
    void handleInfo(http::Request&, http::Reply&);
    void handleAccount(http::Request&, http::Reply&);
    void handleCapabilities(http::Request&, http::Reply&);

    BuildStamps const stamps_;
    std::string const runtime_;
    ConfigStore const& config_;
    DeviceState const& device_;
    runtime::localAIRuntimeRegistry& registry_;
    Log& log_;
    providerHealthLatch providerHealthLog_;
};

} // namespace zelvik::settings
