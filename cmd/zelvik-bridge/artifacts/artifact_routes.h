// Where the daemon takes the artifact records of its stdio bridges and shows them in their conversation.
#pragma once

#include "core/live_conversations.h"
#include "net/http.h"

namespace zelvik {

class ArtifactRoutes {
public:
    // Without anybody who shows conversations live, pass null: every record is then answered as one nobody took.
    explicit ArtifactRoutes(LiveConversations* live)
        : live_(live)
    {
    }

    void registerRoutes(http::routeMux&);

private:
    void handleInternalGeneratedArtifact(http::Request&, http::Reply&);
    bool recordGeneratedArtifact(std::string_view conversationId, std::string_view artifact);

    LiveConversations* const live_;
};

} // namespace zelvik
