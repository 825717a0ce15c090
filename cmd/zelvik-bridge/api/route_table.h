// The daemon's routes. Each feature adds its rows in registerRoutes():
//
//     routes.add({ "/sync", Guard::localClient(), Profile::Desktop, std::bind_front(&Sync::handleSync, this) });
#pragma once

#include "api/guard.h"

#include <functional>
#include <vector>

namespace zelvik::api {

// The runtime profiles in which a route exists.
enum class Profile { Desktop, All };

struct Route {
    std::string path; // with a trailing slash, also every path below it
    Guard guard;      // has no default, so a row without one does not compile
    Profile profile;
    http::Handler handler; // checks the method itself
};

// A desktop route that pages may call and this version does not implement. It answers 501.
Route unavailableRoute(std::string path);

// Filled before the server starts; read-only and thread-safe afterwards.
class RouteTable {
public:
    // The table of a hosted daemon leaves the desktop's rows out.
    explicit RouteTable(bool desktop = true)
        : desktop_(desktop)
    {
    }

    void add(Route);
    void serve(http::Request& request, http::Reply& reply) const { router_.serve(request, reply); }

    std::vector<Route> const& rows() const { return rows_; }

private:
    bool desktop_;
    std::vector<Route> rows_;
    http::Routes router_;
};

} // namespace zelvik::api
