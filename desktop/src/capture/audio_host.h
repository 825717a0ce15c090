// The computer's sound devices, as far as the capture needs them.
#pragma once

#include "base/queue.h"
#include "capture/capture_records.h"

#include <memory>

namespace zelvik {

// Mono samples between -1 and 1, block by block. A failure is the last thing that a device has to say.
using AudioFeed = Queue<Result<std::vector<float>>>;

// A device that records for as long as this object lives.
class AudioStream {
public:
    virtual ~AudioStream() = default;
    virtual unsigned rate() const = 0; // samples a second
};

// Safe from every thread.
class AudioHost {
public:
    virtual ~AudioHost() = default;

    virtual CaptureDeviceList devices() const = 0; // what can't be read is left out

    // Both return when the device records. The feed must outlive the stream.
    using Opened = Result<std::unique_ptr<AudioStream>>;
    virtual Opened open_microphone(std::optional<std::string> const& device_id, AudioFeed&) const = 0;
    virtual Opened open_system_sound(AudioFeed&) const = 0;
};

// PulseAudio, or whatever speaks its protocol. Without an address: the server that the user's other programs use.
std::shared_ptr<AudioHost const> pulse_audio(std::string server = "");

} // namespace zelvik
