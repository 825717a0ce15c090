// poll() that also returns when a context ends.
#pragma once

#include "base/context.h"
#include "platform/linux/descriptor.h"

#include <poll.h>
#include <span>
#include <vector>

namespace zelvik {

class ContextPoll {
public:
    explicit ContextPoll(Context const&);

    enum class Outcome { Ready, TimedOut, ContextEnded };

    // After Ready, revents shows which descriptors are ready.
    Outcome wait(std::span<pollfd> files, std::optional<SteadyTime> until = {});

private:
    Context context_;
    Descriptor wake_; // readable once the context is cancelled
    OnCancel onCancel_;
    std::vector<pollfd> polled_;
};

} // namespace zelvik
