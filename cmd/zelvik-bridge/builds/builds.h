// Autonomous builds: a coding tool works on a specification until its acceptance criteria are met and a reviewer is
// satisfied. Builds are runs of the code agent, whose routes list, follow, stop, discard and promote them.
#pragma once

#include "api/route_table.h"
#include "builds/build_start.h"

namespace zelvik::builds {

// The code agent's stop() also ends the builds. Call it before this object is destroyed.
class Builds {
public:
    Builds(BuildServices services, llmserver::LocalModels const& localModels)
        : starter_(std::move(services), localModels)
    {
    }

    void registerRoutes(api::RouteTable&);

private:
    template <class Body>
    void handle(Result<json::Object> (BuildStarter::*operation)(Context const&, Body) const, http::Request&,
        http::Reply&) const;

    BuildStarter const starter_;
};

} // namespace zelvik::builds
