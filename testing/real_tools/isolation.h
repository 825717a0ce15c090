// Separates the real coding tools from this computer's network and settings.
#pragma once

namespace zelvik::testing {

// Gives the process a network that has only loopback, hides the system-wide settings of the tools, and makes it an
// ordinary user, also if root started it. Call it before starting any thread. Exits if that is not possible.
void isolateRealTools();

} // namespace zelvik::testing
