// What the pages know of the capture.
#pragma once

#include "base/context.h"
#include "capture/capture_records.h"

#include <mutex>

namespace zelvik {

class ShellWindow;

class CaptureState {
public:
    explicit CaptureState(ShellWindow& window)
        : window_(window)
    {
    }

    CaptureStatus capture_status() const;

    // Keeps the status and tells it to all pages.
    void set_capture_state(CaptureStatus);

    // The same for what a session says of itself, which counts until the session has been stopped: false after that. An
    // error stops it, so there is one at most.
    bool set_capture_state(CaptureStatus, Cancellation& session);

private:
    void announce(CaptureStatus);

    ShellWindow& window_;
    // Guards status_. Held until a change has been told, which takes no time, so that pages hear of changes in the
    // order in which they happened.
    mutable std::mutex status_lock_;
    CaptureStatus status_;
};

} // namespace zelvik
