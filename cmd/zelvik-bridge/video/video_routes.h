// The video studio's routes. This version has no video studio, and they say so.
#pragma once

#include "api/route_table.h"

namespace zelvik::video {

void registerRoutes(api::RouteTable&);

} // namespace zelvik::video
