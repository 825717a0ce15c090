// The interface to the system's audio devices.
#pragma once

#include "base/queue.h"
#include "capture/capture_records.h"

#include <memory>

namespace zelvik {

// Blocks of mono samples between -1 and 1. An error is always the last item.
using AudioFeed = Queue<Result<std::vector<float>>>;

// An open recording stream; destroying it stops the recording.
class AudioStream {
public:
    virtual ~AudioStream() = default;
    virtual unsigned rate() const = 0; // in Hz
};

// Thread-safe.
class AudioHost {
public:
    virtual ~AudioHost() = default;

    virtual CaptureDeviceList devices() const = 0; // unreadable devices are omitted

    // Both return once recording has started. The feed must outlive the stream.
    using Opened = Result<std::unique_ptr<AudioStream>>;
    virtual Opened open_microphone(std::optional<std::string> const& device_id, AudioFeed&) const = 0;
    virtual Opened open_system_audio(AudioFeed&) const = 0;
};

// A host for any PulseAudio-compatible server. An empty address means the user's default server.
std::shared_ptr<AudioHost const> pulse_audio(std::string server = "");

} // namespace zelvik
