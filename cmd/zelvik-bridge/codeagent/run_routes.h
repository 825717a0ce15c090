// The routes with which the pages start, list and follow runs. Those that end a run are in runs/.
#pragma once

#include "api/route_table.h"
#include "codeagent/run_start.h"

namespace zelvik::codeagent {

class RunRoutes {
public:
    RunRoutes(RunStarter const& starter, runs::Runs& runs, generation::genRegistry& generations,
        permission::permissionBroker& permissions)
        : starter_(starter)
        , runs_(runs)
        , generations_(generations)
        , permissions_(permissions)
    {
    }

    void registerRoutes(api::RouteTable&);

private:
    void handleCodeAgentRun(http::Request&, http::Reply&);
    void handleCodeAgentRuns(http::Request&, http::Reply&);
    void handleCodeAgentPatch(http::Request&, http::Reply&);
    void handleCodeAgentAttach(http::Request&, http::Reply&);

    RunStarter const& starter_;
    runs::Runs& runs_;
    generation::genRegistry& generations_;
    permission::permissionBroker& permissions_;
};

} // namespace zelvik::codeagent
