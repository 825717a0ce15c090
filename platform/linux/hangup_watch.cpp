#include "platform/hangup_watch.h"

#include "platform/linux/context_poll.h"
#include "platform/linux/system_error.h"

#include <array>
#include <sys/epoll.h>

namespace zelvik {

HangupWatch::HangupWatch()
    : descriptor_(epoll_create1(EPOLL_CLOEXEC))
{
}

HangupWatch::~HangupWatch()
{
    if (descriptor_ >= 0)
        close(descriptor_);
}

Result<> HangupWatch::add(Socket const& socket, std::uint64_t number)
{
    // Without EPOLLIN, incoming data does not wake the watcher.
    epoll_event event { .events = EPOLLRDHUP | EPOLLONESHOT, .data = { .u64 = number } };
    if (epoll_ctl(descriptor_, EPOLL_CTL_ADD, socket.descriptor(), &event) != 0)
        return failSystem("watch a connection");
    return {};
}

std::vector<std::uint64_t> HangupWatch::wait(Context const& context)
{
    std::vector<std::uint64_t> disconnected;
    ContextPoll poll(context);
    pollfd events { descriptor_, POLLIN, 0 };
    while (disconnected.empty() && poll.wait({ &events, 1 }) == ContextPoll::Outcome::Ready) {
        std::array<epoll_event, 64> found;
        int const count = epoll_wait(descriptor_, found.data(), int(found.size()), 0);
        for (int i = 0; i < count; ++i)
            disconnected.push_back(found[std::size_t(i)].data.u64);
    }
    return disconnected;
}

} // namespace zelvik
