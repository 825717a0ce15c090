// The routes of the permission broker: coding tools ask through the one, and the pages answer through the other.
#pragma once

#include "api/route_table.h"
#include "generation/registry.h"
#include "permission/broker.h"
#include "runs/runs.h"

namespace zelvik::codeagent {

class PermissionRoutes {
public:
    PermissionRoutes(
        permission::permissionBroker& broker, runs::Runs& runs, generation::genRegistry& generations, Log& diagnostics)
        : broker_(broker)
        , runs_(runs)
        , generations_(generations)
        , diagnostics_(diagnostics)
    {
    }

    void registerRoutes(api::RouteTable&);

private:
    void handleInternalPermissionRequest(http::Request&, http::Reply&);
    void handleCodeAgentPermissionDecision(http::Request&, http::Reply&);

    permission::permissionBroker& broker_;
    runs::Runs& runs_;
    generation::genRegistry& generations_;
    Log& diagnostics_;
};

} // namespace zelvik::codeagent
