// Terminals for the coding tools: a shell inside the page, and a window of its own in which the user signs a tool in.
#pragma once

#include "api/route_table.h"
#include "core/config_file.h"
#include "launch/tool_launcher.h"

namespace zelvik::terminal {

class TerminalRoutes {
public:
    TerminalRoutes(ConfigStore const& config, launch::ToolLauncher& launcher)
        : config_(config)
        , launcher_(launcher)
    {
    }

    void registerRoutes(api::RouteTable&);

private:
    void handleCodeAgentTerminal(http::Request&, http::Reply&);
    void handleCodeAgentOpenTerminal(http::Request&, http::Reply&);

    ConfigStore const& config_;
    launch::ToolLauncher& launcher_;
};

} // namespace zelvik::terminal
