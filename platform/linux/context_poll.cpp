/*
 * Waits for descriptors, a time limit or the end of a context, whichever comes first. Cancellation
 * writes to an eventfd that is polled along with the caller's descriptors. It is never read, so it
 * stays readable and later waits end at once too.
 */
#include "platform/linux/context_poll.h"

#include <algorithm>
#include <sys/eventfd.h>

namespace zelvik {

// Without an eventfd the number is -1, an entry that poll ignores.
ContextPoll::ContextPoll(Context const& context)
    : context_(context)
    , wake_(context.stopToken().stop_possible() ? eventfd(0, EFD_CLOEXEC) : -1)
    , onCancel_(context, [this] { eventfd_write(wake_.number(), 1); })
{
}

ContextPoll::Outcome ContextPoll::wait(std::span<pollfd> files, std::optional<SteadyTime> until)
{
    polled_.assign(files.begin(), files.end());
    polled_.push_back({ wake_.number(), POLLIN, 0 });
    for (;;) {
        if (context_.ended())
            return Outcome::ContextEnded;
        auto const now = SteadyClock::now();
        if (until && now >= *until)
            return Outcome::TimedOut;

        Duration limit = std::chrono::hours(24);
        // No eventfd could be created, so check for cancellation periodically.
        if (!wake_ && context_.stopToken().stop_possible())
            limit = std::chrono::milliseconds(50);
        for (auto const& end : { until, context_.deadline() }) {
            if (end)
                limit = std::min<Duration>(limit, *end - now);
        }
        // For example, 1500 ms becomes 1 s and 500,000,000 ns.
        auto const seconds = std::chrono::floor<std::chrono::seconds>(limit);
        timespec const timeout { seconds.count(), (limit - seconds).count() };
        int const ready = ppoll(polled_.data(), polled_.size(), &timeout, nullptr);
        // After a timeout, a signal or a wake-up alone, the loop start decides what has ended.
        if (ready <= 0 || (ready == 1 && polled_.back().revents))
            continue;
        std::copy_n(polled_.begin(), files.size(), files.begin());
        return Outcome::Ready;
    }
}

} // namespace zelvik
