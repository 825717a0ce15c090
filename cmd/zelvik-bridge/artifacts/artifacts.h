// Office artifacts: the tools that create them, and the route that forwards them to their conversation.
#pragma once

#include "artifacts/artifact_routes.h"
#include "artifacts/artifact_tools.h"

namespace zelvik::artifacts {

class Artifacts {
public:
    Artifacts(ConfigStore const& config, generation::genRegistry& generations)
        : tools(config)
        , routes_(generations)
    {
    }

    void registerRoutes(api::RouteTable& routes) { routes_.registerRoutes(routes); }

    ArtifactTools tools;

private:
    ArtifactRoutes routes_;
};

} // namespace zelvik::artifacts
