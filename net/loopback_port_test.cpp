/*
 * Checks that a port from freeLoopbackPort() counts as dead until this process opens a listener on
 * it.
 */
#include "net/loopback_port.h"

#include "platform/socket.h"

#include <gtest/gtest.h>

namespace zelvik {
namespace {

TEST(LoopbackPort, AFreePortIsAliveOnceAServerListensOnIt)
{
    int const port = freeLoopbackPort().value();
    EXPECT_FALSE(isPortAlive(port));
    auto const listener = Listener::open(port);
    ASSERT_TRUE(listener);
    EXPECT_TRUE(isPortAlive(port));
}

} // namespace
} // namespace zelvik
