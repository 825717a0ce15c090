// The log that whoever started the bridge reads: the desktop shell, an AI assistant, or a person at a terminal.
#pragma once

#include "base/clock.h"
#include "base/log.h"

#include <mutex>
#include <string>
#include <string_view>

namespace zelvik {

// A line as both logs write it: prefix, local time, message, line break.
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
    std::mutex mutex_;  // keeps lines whole and in the order of their times; guards lost_
    bool lost_ = false; // the last line
};

} // namespace zelvik
