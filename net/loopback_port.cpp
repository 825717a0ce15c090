#include "net/loopback_port.h"

#include "platform/socket.h"

namespace zelvik {

Result<int> freeLoopbackPort()
{
    return TRY(Listener::open(0)).port();
}

bool isPortAlive(int port)
{
    auto const context = Context::background().withTimeout(std::chrono::milliseconds(200));
    return Socket::connect(context, "127.0.0.1", port).has_value();
}

} // namespace zelvik
