// One source of sound, from the device to the bridge. Each runs on a thread of its own.
#pragma once

#include "capture/audio_host.h"
#include "capture/audio_upload.h"
#include "capture/capture_state.h"

namespace zelvik {

// What the channels of a session share. It lives until the last of them has ended, which can be after the session when
// a device hangs.
struct SharedCapture {
    std::shared_ptr<AudioHost const> host;
    std::shared_ptr<CaptureState> state;
    CaptureStartArgs args;
    std::unique_ptr<AudioUpload> upload;

    Cancellation stop { Context::background() };
    // From each channel whether its device records, then perhaps the failure that has ended the session.
    Queue<Result<>> start_reports { 1000 };
};

struct CaptureChannelContext {
    std::shared_ptr<SharedCapture> session;
    std::uint8_t index = 0; // in the page's list of channels
    bool is_system = false;
};

// Returns when the session has been stopped. A channel that fails stops its session and leaves the state "error".
void run_capture_channel(CaptureChannelContext const&);

} // namespace zelvik
