// The routes through which the shell and the pages read the bridge's status, change its settings and shut it down.
#pragma once

#include "settings/settings_routes.h"
#include "settings/shutdown_route.h"
#include "settings/status_routes.h"

namespace zelvik::settings {

class Settings {
public:
    Settings(BuildStamps stamps, std::string profile, ConfigStore& config, DeviceState& device,
        launch::ToolLauncher& launcher, runtime::localAIRuntimeRegistry& registry, Log& log,
        SettingsRoutes::Listeners listeners, std::function<void()> startShutdown)
        : status_(std::move(stamps), std::move(profile), config, device, registry, log)
        , settings_(config, device, launcher, log, std::move(listeners))
        , shutdown_(shutdownRoute(config, std::move(startShutdown)))
    {
    }

    void registerRoutes(api::RouteTable& routes)
    {
        status_.registerRoutes(routes);
        settings_.registerRoutes(routes);
        routes.add(shutdown_);
    }

private:
    StatusRoutes status_;
    SettingsRoutes settings_;
    api::Route const shutdown_;
};

} // namespace zelvik::settings
