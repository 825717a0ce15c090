// The video studio's routes. This version does not implement them, so they answer 501.
#pragma once

#include "api/route_table.h"

namespace zelvik::video {

void registerRoutes(api::RouteTable&);

} // namespace zelvik::video
