// The JSON records that the capture commands take and return.
#pragma once

#include "base/json.h"

namespace zelvik {

// The only argument of the command "capture_start".
struct CaptureStartArgs {
    std::uint16_t port = 0; // the bridge's
    std::string session_id; // the transcription session that the page has opened
    std::string pin;
    std::vector<std::string> channels;        // "mic" or "system"
    std::optional<std::string> mic_device_id; // unset or blank: the default device
    bool include_system = false;              // "system" channels are left out otherwise
};

// Accepts an object with snake_case or camelCase keys, or an array of the values in order.
Result<CaptureStartArgs> read_capture_start_args(std::string_view json);

struct CaptureStatus {
    std::string state = "idle"; // or "recording" or "error"
    std::optional<std::string> error;
    std::vector<std::string> channels; // as requested by the page

    static constexpr auto fields = json::fields(json::field("state", &CaptureStatus::state),
        json::field("error", &CaptureStatus::error), json::field("channels", &CaptureStatus::channels));
};

struct CaptureDevice {
    std::string id; // same as the name
    std::string name;
    bool is_default = false;

    static constexpr auto fields = json::fields(json::field("id", &CaptureDevice::id),
        json::field("name", &CaptureDevice::name), json::field("default", &CaptureDevice::is_default));
};

struct CaptureDeviceList {
    std::vector<CaptureDevice> inputs;
    bool loopback_supported = false; // whether system audio can be recorded

    static constexpr auto fields = json::fields(json::field("inputs", &CaptureDeviceList::inputs),
        json::field("loopback_supported", &CaptureDeviceList::loopback_supported));
};

} // namespace zelvik
