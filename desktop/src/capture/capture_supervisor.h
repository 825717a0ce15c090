// Records a meeting: the chosen microphones and the computer's own sound, streamed to the bridge, which turns them into
// text.
#pragma once

#include "capture/audio_host.h"
#include "capture/capture_limits.h"

#include <mutex>

namespace zelvik {

class CaptureSession;
class CaptureState;
class ShellWindow;

// One for the whole program. Every change of the capture's state is the event "capture-state". Failures are texts for
// the page as they stand.
class CaptureSupervisor {
public:
    explicit CaptureSupervisor(
        ShellWindow&, std::shared_ptr<AudioHost const> = pulse_audio(), CaptureLimits = CaptureLimits());
    ~CaptureSupervisor(); // ends what still records

    // These wait for devices and for the bridge: not to be called on the window's thread.
    CaptureDeviceList list_capture_devices() const;
    Result<> start_capture_session(Context const&, CaptureStartArgs const&); // returns when every device records
    void stop_capture_session(); // returns when the bridge has been sent all that was recorded

    CaptureStatus capture_status() const; // answers at once

private:
    std::shared_ptr<AudioHost const> const host_;
    std::shared_ptr<CaptureState> const state_; // has a lock of its own, so that nobody waits for a start to see it
    CaptureLimits const limits_;

    std::mutex session_lock_; // guards session_; held for a whole start
    std::unique_ptr<CaptureSession> session_;
};

} // namespace zelvik
