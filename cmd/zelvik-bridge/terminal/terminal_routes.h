// Terminals for the coding tools: a shell inside the page, and a window of its own in which the user signs a tool in.
#pragma once

#include "api/route_table.h"
#include "core/config_file.h"
#include "launch/tool_launcher.h"

namespace zelvik::launch {
class ptySession;
}

namespace zelvik::terminal {

class TerminalRoutes {
public:
    TerminalRoutes(ConfigStore const& config, launch::ToolLauncher& launcher)
        : config_(config)
        , launcher_(launcher)
    {
    }

    void registerRoutes(api::RouteTable&);

    // In how many of the pages' terminals a program runs.
    std::int64_t runningPrograms() const;

private:
    void handleCodeAgentTerminal(http::Request&, http::Reply&);
    void handleCodeAgentOpenTerminal(http::Request&, http::Reply&);

    ConfigStore const& config_;
    launch::ToolLauncher& launcher_;
    mutable std::mutex mutex_;                            // guards open_
    std::vector<std::weak_ptr<launch::ptySession>> open_; // and some that are closed
};

} // namespace zelvik::terminal
