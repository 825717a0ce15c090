// Where the desktop hands over its user's sign-in, and the pages change the bridge's settings.
#pragma once

#include "api/route_table.h"
#include "base/log.h"
#include "core/config_file.h"
#include "core/device_state.h"

#include <functional>

namespace zelvik::settings {

class SettingsRoutes {
public:
    // What other features do when a setting changes.
    struct Listeners {
        std::function<void()> onSignedIn;           // after every sign-in; must not wait
        std::function<Result<>()> refreshProviders; // the account or the tools' environment is another one
    };

    // A device state that doesn't exist is null.
    SettingsRoutes(ConfigStore& config, DeviceState* device, Log& log, Listeners listeners);

    void registerRoutes(api::RouteTable&);

private:
    void handleAuth(http::Request&, http::Reply&);
    void handleWebAccess(http::Request&, http::Reply&);
    void handlePreferredBackend(http::Request&, http::Reply&);
    void handleDevEnvironment(http::Request&, http::Reply&);

    ConfigStore& config_;
    DeviceState* const device_;
    Log& log_;
    Listeners const listeners_;
};

} // namespace zelvik::settings
