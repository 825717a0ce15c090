// Shows that a coding tool is still at work on an answer, and stops it when it has gone silent.
#pragma once

#include "base/clock.h"
#include "generation/active_generation.h"

#include <atomic>
#include <thread>

namespace zelvik::agentchat {

std::string chatStatusFrame(std::string_view message);

// Records a status into the generation at once and then every 15 seconds, until it is destroyed or the context ends.
class CLIChatProgress {
public:
    // `cancel` must end the context. It is called when the tool has shown no sign of life for more than 300 seconds.
    CLIChatProgress(Context const&, std::shared_ptr<generation::activeGen>, std::string_view cli, Clock&,
        std::function<void()> cancel);
    ~CLIChatProgress() { running_.cancel(); }

    void markActivity() { lastActivity_ = clock_.steadyNow(); }
    bool chatRunStalled() const { return stalled_; }

private:
    void run();

    std::shared_ptr<generation::activeGen> const generation_;
    std::string_view const name_;
    Clock& clock_;
    std::function<void()> const cancel_;
    SteadyTime const start_;
    std::atomic<SteadyTime> lastActivity_;
    std::atomic<bool> stalled_ = false;
    Cancellation running_;
    std::jthread thread_;
};

} // namespace zelvik::agentchat
