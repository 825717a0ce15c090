// Records one audio source and uploads it to the bridge. Each channel runs on its own thread.
#pragma once

#include "capture/audio_host.h"
#include "capture/audio_upload.h"
#include "capture/capture_state.h"

namespace zelvik {

// State shared by the channels of a session. It can outlive the session if a device hangs.
struct SharedCapture {
    std::shared_ptr<AudioHost const> host;
    std::shared_ptr<CaptureState> state;
    CaptureStartArgs args;
    std::unique_ptr<AudioUpload> upload;

    Cancellation stop { Context::background() };
    // One start result per channel, possibly followed by the error that ended the session.
    Queue<Result<>> start_reports { 1000 };
};

struct CaptureChannelContext {
    std::shared_ptr<SharedCapture> session;
    std::uint8_t index = 0; // in the page's list of channels
    bool is_system = false;
};

// Runs until the session is stopped. If the channel fails, it stops the session and sets the state to "error".
void run_capture_channel(CaptureChannelContext const&);

} // namespace zelvik
