// POST /sync syncs the wiki immediately, GET /sync/status tells how the last sync ended.
#pragma once

#include "api/route_table.h"
#include "base/tasks.h"
#include "sync/cloud_sync.h"

namespace zelvik::sync {

// A sync runs in `tasks`, so it continues when the client disconnects.
class SyncRoutes {
public:
    SyncRoutes(CloudSync& sync, Tasks& tasks)
        : sync_(sync)
        , tasks_(tasks)
    {
    }

    void registerRoutes(api::RouteTable&);

private:
    void handleSync(http::Request&, http::Reply&);
    void handleStatus(http::Request&, http::Reply&);

    CloudSync& sync_;
    Tasks& tasks_;
};

} // namespace zelvik::sync
