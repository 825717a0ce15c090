// Office artifacts: the tools that create them, and the route that forwards them to their conversation.
#pragma once

#include "artifacts/artifact_routes.h"
#include "artifacts/artifact_tools.h"

namespace zelvik::artifacts {

class Artifacts {
public:
    Artifacts(ConfigStore const& config, ArtifactTools::Records records, generation::genRegistry& generations,
        KeepRecord keep)
        : tools(config, records)
        , routes_(generations, std::move(keep))
    {
    }

    void registerRoutes(api::RouteTable& routes) { routes_.registerRoutes(routes); }

    ArtifactTools tools;

private:
    ArtifactRoutes routes_;
};

} // namespace zelvik::artifacts
