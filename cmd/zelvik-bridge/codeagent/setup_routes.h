// The routes with which the pages install the coding tools, sign them in and read their state.
#pragma once

#include "api/route_table.h"
#include "base/tasks.h"
#include "core/config_file.h"
#include "launch/setup_status.h"

namespace zelvik::codeagent {

class SetupRoutes {
public:
    // Called in the background; each may take seconds.
    struct Listeners {
        std::function<void(Context const&)> onInstalled;                        // a tool was installed
        std::function<void(Context const&, std::string const& cli)> onSignedIn; // a tool was seen to be signed in
    };

    SetupRoutes(ConfigStore const& config, launch::ToolLauncher& launcher, Tasks& tasks, Listeners listeners)
        : config_(config)
        , launcher_(launcher)
        , tasks_(tasks)
        , listeners_(std::move(listeners))
    {
    }

    void registerRoutes(api::RouteTable&);

private:
    void handleSetupInstallCli(http::Request&, http::Reply&);
    void handleSetupCliLogin(http::Request&, http::Reply&);
    void handleSetupCliLoginStatus(http::Request&, http::Reply&);
    void handleSetupExportSubscription(http::Request&, http::Reply&);
    void handleSetupAdapters(http::Request&, http::Reply&);
    void handleSetupAdapterAction(http::Request&, http::Reply&);

    void installCLI(http::Request&, http::Reply&, std::string const& cli);
    void signIn(http::Request&, http::Reply&, std::string const& cli);
    void exportSubscription(http::Request&, http::Reply&, std::string const& cli, bool consent);

    Path localDataFolder() const { return config_.snapshot().local_data_dir; }

    ConfigStore const& config_;
    launch::ToolLauncher& launcher_;
    Tasks& tasks_;
    Listeners const listeners_;
};

} // namespace zelvik::codeagent
