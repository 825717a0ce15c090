// For test programs that give themselves a network of their own.
#pragma once

#include <net/if.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

namespace zelvik::testing {

// Enables the loopback interface of a new network namespace, which is off at first. Sets errno and returns false if
// that fails.
inline bool bringUpLoopback()
{
    ifreq loopback { .ifr_ifrn = { "lo" } };
    loopback.ifr_flags = IFF_UP | IFF_RUNNING;
    int const control = socket(AF_INET, SOCK_DGRAM, 0);
    bool const up = ioctl(control, SIOCSIFFLAGS, &loopback) == 0;
    close(control);
    return up;
}

} // namespace zelvik::testing
