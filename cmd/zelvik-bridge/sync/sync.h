// Cloud sync: the periodic loop and the route that syncs on request.
#pragma once

#include "sync/sync_routes.h"

namespace zelvik::sync {

class Sync {
public:
    Sync(ConfigStore const& config, DB& cache, Tasks& tasks, Log& log, SyncCallbacks callbacks)
        : tasks_(tasks)
        , sync_(config, cache, log, std::move(callbacks))
        , routes_(sync_, tasks)
    {
    }

    void registerRoutes(api::RouteTable& routes) { routes_.registerRoutes(routes); }
    void start() { tasks_.start("cloud sync", std::bind_front(&CloudSync::runSyncLoop, &sync_)); }
    void onSignedIn() { sync_.onSignedIn(); }

private:
    Tasks& tasks_;
    CloudSync sync_;
    SyncRoutes routes_;
};

} // namespace zelvik::sync
