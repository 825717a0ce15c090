// One recording: starts the channel threads and shuts them down.
#pragma once

#include "capture/capture_channel.h"
#include "capture/capture_timeouts.h"

#include <future>
#include <thread>

namespace zelvik {

class CaptureSession {
public:
    CaptureSession(std::shared_ptr<SharedCapture>, CaptureTimeouts);
    // Flushes the channels, sends the end-of-audio message and closes the connection.
    ~CaptureSession();

    // Returns once every channel is recording and the pages have been notified.
    Result<> start(Context const&, std::vector<CaptureChannelContext> const& channels);

    bool is_running() const; // false once a channel has failed

    // See AudioUpload::continue_in().
    Result<> continue_in(Context const&, std::string_view transcription_session, std::string_view pin);

private:
    struct Thread {
        std::thread thread;
        std::future<void> ended;
    };

    Result<> start_thread(CaptureChannelContext);
    Result<> next_start_report(Context const&);
    void join_capture_threads();

    std::shared_ptr<SharedCapture> const shared_;
    CaptureTimeouts const timeouts_;
    std::vector<Thread> threads_;
};

} // namespace zelvik
