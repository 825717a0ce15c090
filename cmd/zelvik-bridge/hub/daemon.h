// The bridge as an HTTP server on the loopback interface.
#pragma once

#include "hub/bridge.h"

namespace zelvik {

// Serves until the bridge is told to stop, and returns when the requests in flight have had their time.
Result<> RunDaemon(Bridge&, std::int64_t port);

// Which routes there are. Those of the desktop profile come on top of those that every daemon has.
void registerDaemonRoutes(Bridge&, http::routeMux&);

} // namespace zelvik
