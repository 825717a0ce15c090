// The cloud's site and design builders: their tools in a stdio bridge, and their events in the daemon.
#pragma once

#include "builder/builder_tools.h"

namespace zelvik::builder {

struct Builder {
    Builder(ConfigStore const& config, generation::genRegistry& generations, Log& diagnostics)
        : tools(config, diagnostics)
        , events(nonces, generations, diagnostics)
    {
    }

    void registerRoutes(api::RouteTable& routes) { events.registerRoutes(routes); }

    ToolNonces nonces;
    BuilderTools tools;
    BuilderEvents events;
};

} // namespace zelvik::builder
