/*
 * Finds an unused port by opening a listener on port 0, which lets the system choose the number.
 */
#include "net/loopback_port.h"

#include "platform/peer_user.h"

namespace zelvik {

Result<int> freeLoopbackPort()
{
    return TRY(Listener::open(0)).port();
}

bool isPortAlive(int port)
{
    return checkListenerUser(port).has_value();
}

} // namespace zelvik
