// One recording, from the first channel that starts to the last word to the bridge.
#pragma once

#include "capture/capture_channel.h"
#include "capture/capture_limits.h"

#include <future>
#include <thread>

namespace zelvik {

class CaptureSession {
public:
    CaptureSession(std::shared_ptr<SharedCapture>, CaptureLimits);
    // Lets the channels send what they still hold, tells the bridge that no more follows, and closes the connection.
    ~CaptureSession();

    // Returns when every channel records and the pages know it.
    Result<> start(Context const&, std::vector<CaptureChannelContext> const& channels);

    bool is_running() const; // false once a channel has failed

private:
    struct Thread {
        std::thread thread;
        std::future<void> ended;
    };

    Result<> start_thread(CaptureChannelContext);
    Result<> next_start_report(Context const&);
    void join_capture_threads();

    std::shared_ptr<SharedCapture> const shared_;
    CaptureLimits const limits_;
    std::vector<Thread> threads_;
};

} // namespace zelvik
