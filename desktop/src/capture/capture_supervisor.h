// Records microphones and system audio and streams them to the bridge for transcription.
#pragma once

#include "capture/audio_host.h"
#include "capture/capture_timeouts.h"

#include <mutex>

namespace zelvik {

class CaptureSession;
class CaptureState;
class ShellWindow;

// One instance per process. Emits "capture-state" on every state change. Error texts are returned to the page
// unchanged.
class CaptureSupervisor {
public:
    explicit CaptureSupervisor(
        ShellWindow&, std::shared_ptr<AudioHost const> = pulse_audio(), CaptureTimeouts = CaptureTimeouts());
    ~CaptureSupervisor(); // stops a running session

    // These block on devices and the bridge: don't call them on the UI thread.
    CaptureDeviceList list_capture_devices() const;
    Result<> start_capture_session(Context const&, CaptureStartArgs const&); // returns once all are recording
    // Sends the audio of the running session to another transcription session from now on.
    Result<> continue_capture_session(Context const&, std::string_view transcription_session, std::string_view pin);
    void stop_capture_session(); // returns once all recorded audio has been sent

    CaptureStatus capture_status() const; // never blocks

private:
    std::shared_ptr<AudioHost const> const host_;
    std::shared_ptr<CaptureState> const state_; // has its own lock, so reading it never waits for a start
    CaptureTimeouts const timeouts_;

    std::mutex session_lock_; // guards session_; held for a whole start
    std::unique_ptr<CaptureSession> session_;
};

} // namespace zelvik
