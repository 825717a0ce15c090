#include "api/route_table.h"

namespace zelvik::api {

Route unavailableRoute(std::string path)
{
    return { std::move(path), Guard::localClient(), Profile::Desktop,
        [](http::Request&, http::Reply& reply) { http::writeError(reply, 501, "not available in this version"); } };
}

void RouteTable::add(Route route)
{
    if (route.profile == Profile::Desktop && !desktop_)
        return;
    router_.handle(route.path, [route](http::Request& request, http::Reply& reply) {
        if (route.guard.allows(request, reply))
            route.handler(request, reply);
    });
    rows_.push_back(std::move(route));
}

} // namespace zelvik::api
