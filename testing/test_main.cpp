// main() of the test programs.

#include "testing/private_network.h"

#include <gmock/gmock.h>
#include <sched.h>

namespace {

// Gives the test a network of its own, with only the loopback interface. Otherwise a test that runs in parallel can
// take a port between freeLoopbackPort() and the start of the server that was to use it. Only root may do this; other
// users keep the computer's network. Returns false if the new network is unusable.
bool usePrivateNetwork()
{
    return unshare(CLONE_NEWNET) != 0 || zelvik::testing::bringUpLoopback();
}

} // namespace

int main(int count, char** arguments)
{
    testing::InitGoogleMock(&count, arguments);
    if (!usePrivateNetwork()) {
        std::perror("bring up the loopback interface");
        return 1;
    }
    return RUN_ALL_TESTS();
}
