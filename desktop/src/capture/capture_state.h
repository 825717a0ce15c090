// The capture status, and the events that report its changes to the pages.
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

    // Stores the status and emits it to all pages.
    void set_capture_state(CaptureStatus);

    // The same on behalf of a session. Ignored, returning false, once the session is cancelled. An error status cancels
    // the session, so each reports at most one.
    bool set_capture_state(CaptureStatus, Cancellation& session);

private:
    void store_and_emit(CaptureStatus);

    ShellWindow& window_;
    // Guards status_. Held while emitting (which doesn't block), so that events are in the order of the changes.
    mutable std::mutex status_lock_;
    CaptureStatus status_;
};

} // namespace zelvik
