// What coding agents may do, and how they ask the user.
#pragma once

#include "permission/permission_routes.h"
#include "permission/permission_tools.h"

namespace zelvik::permission {

class Permission {
public:
    Permission(ConfigStore const& config, DB& cache, generation::genRegistry& generations, FindRun findRun,
        Tasks& tasks, Log& diagnostics, Clock& clock = systemClock())
        : tools(config)
        , broker([&cache] { return resolveRuleset(cache); }, tasks, clock)
        , routes_(broker, generations, std::move(findRun), diagnostics)
    {
    }

    void registerRoutes(api::RouteTable& routes) { routes_.registerRoutes(routes); }

    PermissionTools tools;
    permissionBroker broker;

private:
    PermissionRoutes routes_;
};

} // namespace zelvik::permission
