// The route that syncs the wiki at once.
#pragma once

#include "base/tasks.h"
#include "net/http.h"
#include "wiki/cloud_sync.h"

namespace zelvik {

// A sync runs among the given tasks: it ends with them, and not with whoever asked for it.
class SyncRoutes {
public:
    SyncRoutes(CloudSync& sync, Tasks& tasks)
        : sync_(sync)
        , tasks_(tasks)
    {
    }

    void registerRoutes(http::routeMux&);

private:
    void handleSync(http::Request&, http::Reply&);

    CloudSync& sync_;
    Tasks& tasks_;
};

} // namespace zelvik
