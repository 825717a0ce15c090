// The /code-agent routes with which a page chooses a repository and a base branch before a run.
#pragma once

#include "api/route_table.h"
#include "base/log.h"
#include "git/repositories.h"

namespace zelvik::runs {

class RepositoryRoutes {
public:
    RepositoryRoutes(git::Repositories& repositories, Log& diagnostics)
        : repositories_(repositories)
        , diagnostics_(diagnostics)
    {
    }

    void registerRoutes(api::RouteTable&);

private:
    void handleClone(http::Request&, http::Reply&);
    void handleBranches(http::Request&, http::Reply&);
    static void handleWorkspace(http::Request&, http::Reply&);

    git::Repositories& repositories_;
    Log& diagnostics_;
};

} // namespace zelvik::runs
