// The log on standard error, read by the parent process: the desktop shell, an AI assistant or a terminal.
#pragma once

#include "base/clock.h"
#include "base/log.h"

#include <mutex>
#include <string>
#include <string_view>

namespace zelvik {

// The line format of both logs: prefix, local time, message, line break.
std::string logLine(std::string_view prefix, Time, std::string_view message);

class ConsoleLog final : public Log {
public:
    // Standard error, unless another descriptor is given.
    explicit ConsoleLog(int descriptor = 2, Clock const& clock = systemClock())
        : descriptor_(descriptor)
        , clock_(clock)
    {
    }

    void write(std::string_view message) override;
    void writeRaw(std::string_view bytes) override;

private:
    void writeLocked(std::string_view bytes);

    int const descriptor_;
    Clock const& clock_;
    std::mutex mutex_;     // serialises writes; guards dropped_
    bool dropped_ = false; // whether the last line was dropped
};

} // namespace zelvik
