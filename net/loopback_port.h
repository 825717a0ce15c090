// Ports on 127.0.0.1 for servers that run as child processes.
#pragma once

#include "base/result.h"

namespace zelvik {

// The port is free when this returns, but it is not reserved: start the server at once.
Result<int> freeLoopbackPort();

// Whether a server of this user (or of root) listens on the port.
bool isPortAlive(int port);

} // namespace zelvik
