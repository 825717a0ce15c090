// The route that receives artifact records from stdio bridges and passes them to the conversation.
#pragma once

#include "api/route_table.h"
#include "generation/registry.h"
#include "lib/airuntimeprotocol/attachment.h"

namespace zelvik::artifacts {

// Keeps the record of a file with a conversation that has no live generation. Returns false if there is none.
using KeepRecord = std::function<bool(
    std::string_view conversationId, airuntimeprotocol::AttachmentRef const& file, std::string const& record)>;

class ArtifactRoutes {
public:
    ArtifactRoutes(generation::genRegistry& generations, KeepRecord keep)
        : generations_(generations)
        , keep_(std::move(keep))
    {
    }

    void registerRoutes(api::RouteTable&);

private:
    void handleInternalGeneratedArtifact(http::Request&, http::Reply&);
    bool recordGeneratedArtifact(std::string_view conversationId, std::string_view artifact);

    generation::genRegistry& generations_;
    KeepRecord const keep_;
};

} // namespace zelvik::artifacts
