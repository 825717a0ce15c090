// Where the daemon takes the artifact records of its stdio bridges and shows them in their conversation.
#pragma once

#include "api/route_table.h"
#include "generation/live_conversations.h"

namespace zelvik::artifacts {

class ArtifactRoutes {
public:
    // Without anybody who shows conversations live, pass null: every record is then answered as one nobody took.
    explicit ArtifactRoutes(generation::LiveConversations* live)
        : live_(live)
    {
    }

    void registerRoutes(api::RouteTable&);

private:
    void handleInternalGeneratedArtifact(http::Request&, http::Reply&);
    bool recordGeneratedArtifact(std::string_view conversationId, std::string_view artifact);

    generation::LiveConversations* const live_;
};

} // namespace zelvik::artifacts
