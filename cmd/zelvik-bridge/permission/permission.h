// What coding agents may do: the broker of the daemon, and the tools of the stdio bridges that reach it.
#pragma once

#include "core/cache_schema.h"
#include "permission/permission_tools.h"

namespace zelvik::permission {

class Permission {
public:
    Permission(ConfigStore const& config, DB& cache, Tasks& tasks, Clock& clock = systemClock())
        : tools(config)
        , broker([&cache] { return resolveRuleset(cache); }, tasks, clock)
    {
    }

    // The organisation's rules as last synced, else the built-in ones. Reads the cache on every call, so new rules hold
    // from the next request on.
    static permissionRuleset resolveRuleset(DB& cache);

    PermissionTools tools;
    permissionBroker broker;
};

} // namespace zelvik::permission
