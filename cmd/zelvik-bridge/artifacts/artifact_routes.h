// Where the daemon takes the artifact records of its stdio bridges and shows them in their conversation.
#pragma once

#include "api/route_table.h"
#include "generation/registry.h"

namespace zelvik::artifacts {

class ArtifactRoutes {
public:
    explicit ArtifactRoutes(generation::genRegistry& generations)
        : generations_(generations)
    {
    }

    void registerRoutes(api::RouteTable&);

private:
    void handleInternalGeneratedArtifact(http::Request&, http::Reply&);
    bool recordGeneratedArtifact(std::string_view conversationId, std::string_view artifact);

    generation::genRegistry& generations_;
};

} // namespace zelvik::artifacts
