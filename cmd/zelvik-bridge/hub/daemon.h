// Daemon mode: the bridge as an HTTP server on the loopback interface.
#pragma once

#include "hub/bridge.h"

namespace zelvik {

// Serves until Bridge::stop() is called. Returns after the grace period for requests in flight.
Result<> RunDaemon(Bridge&, std::int64_t port);

// Saves the port to the settings, where the shell looks for it. If that fails, as on a full disk, it is tried again
// until it succeeds.
void savePort(Bridge&, int port);

// The daemon's whole request path: gate, route table, guard, handler.
http::Handler daemonHandler(Bridge&);

} // namespace zelvik
