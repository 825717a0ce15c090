// main() of the test programs.

#include <gmock/gmock.h>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

// Gives the test a network of its own, with only the loopback interface. Otherwise a test that runs in parallel can
// take a port between freeLoopbackPort() and the start of the server that was to use it. Only root may do this; other
// users keep the computer's network. Returns false if the new network is unusable.
bool usePrivateNetwork()
{
    if (unshare(CLONE_NEWNET) != 0)
        return true;
    ifreq loopback { .ifr_ifrn = { "lo" } };
    loopback.ifr_flags = IFF_UP | IFF_RUNNING;
    int const control = socket(AF_INET, SOCK_DGRAM, 0);
    bool const up = ioctl(control, SIOCSIFFLAGS, &loopback) == 0;
    close(control);
    return up;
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
