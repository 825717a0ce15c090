// The routes that store the user's sign-in and change the bridge's settings.
#pragma once

#include "api/route_table.h"
#include "base/log.h"
#include "core/config_file.h"
#include "core/device_state.h"
#include "launch/tool_launcher.h"

#include <functional>

namespace zelvik::settings {

class SettingsRoutes {
public:
    // Callbacks for features that depend on a setting.
    struct Listeners {
        std::function<void()> onSignedIn;           // after every sign-in; must not block
        std::function<Result<>()> refreshProviders; // after the account or the development environment changed
    };

    SettingsRoutes(
        ConfigStore& config, DeviceState& device, launch::ToolLauncher& launcher, Log& log, Listeners listeners);

    void registerRoutes(api::RouteTable&);

private:
    void handleAuth(http::Request&, http::Reply&);
    void handleWebAccess(http::Request&, http::Reply&);
    void handlePreferredBackend(http::Request&, http::Reply&);
    void handleDevEnvironment(http::Request&, http::Reply&);

    ConfigStore& config_;
    DeviceState& device_;
    launch::ToolLauncher& launcher_;
    Log& log_;
    Listeners const listeners_;
};

} // namespace zelvik::settings
