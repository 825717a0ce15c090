// The routes by which stdio bridges ask for permission and pages deliver the user's decision.
#pragma once

#include "api/route_table.h"
#include "base/log.h"
#include "generation/registry.h"
#include "permission/broker.h"

namespace zelvik::permission {

// Returns the code-agent run with this id, if there is one. Without this function no request belongs to a run.
using FindRun = std::function<std::optional<PermissionRun>(std::string_view runId)>;

class PermissionRoutes {
public:
    PermissionRoutes(permissionBroker& broker, generation::genRegistry& generations, FindRun findRun, Log& diagnostics)
        : broker_(broker)
        , generations_(generations)
        , findRun_(std::move(findRun))
        , diagnostics_(diagnostics)
    {
    }

    void registerRoutes(api::RouteTable&);

private:
    void handleInternalPermissionRequest(http::Request&, http::Reply&);
    void handleCodeAgentPermissionDecision(http::Request&, http::Reply&);

    permissionBroker& broker_;
    generation::genRegistry& generations_;
    FindRun const findRun_;
    Log& diagnostics_;
};

} // namespace zelvik::permission
