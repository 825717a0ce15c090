// The route that receives artifact records from stdio bridges and adds them to the conversation's event stream.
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
