// What the pages and the capture tell each other.
#pragma once

#include "base/json.h"

namespace zelvik {

// The only argument of the command "capture_start".
struct CaptureStartArgs {
    std::uint16_t port = 0; // the bridge's
    std::string session_id; // of the transcription that the page has opened there, with its pin
    std::string pin;
    std::vector<std::string> channels;        // "mic" or "system"
    std::optional<std::string> mic_device_id; // none or a blank one: the system's own choice
    bool include_system = false;              // "system" channels are left out otherwise
};

// Keys may come in snake_case or camelCase, or all values as a list.
Result<CaptureStartArgs> read_capture_start_args(std::string_view json);

struct CaptureStatus {
    std::string state = "idle"; // or "recording" or "error"
    std::optional<std::string> error;
    std::vector<std::string> channels; // as the page asked for them

    static constexpr auto fields = json::fields(json::field("state", &CaptureStatus::state),
        json::field("error", &CaptureStatus::error), json::field("channels", &CaptureStatus::channels));
};

struct CaptureDevice {
    std::string id; // the name once more
    std::string name;
    bool is_default = false;

    static constexpr auto fields = json::fields(json::field("id", &CaptureDevice::id),
        json::field("name", &CaptureDevice::name), json::field("default", &CaptureDevice::is_default));
};

struct CaptureDeviceList {
    std::vector<CaptureDevice> inputs;
    bool loopback_supported = false; // whether the computer's own sound can be recorded

    static constexpr auto fields = json::fields(json::field("inputs", &CaptureDeviceList::inputs),
        json::field("loopback_supported", &CaptureDeviceList::loopback_supported));
};

} // namespace zelvik
