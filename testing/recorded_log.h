// A log that records its lines in memory.
#pragma once

#include "base/log.h"

#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace zelvik::testing {

class RecordedLog final : public Log {
public:
    void write(std::string_view message) override
    {
        std::lock_guard lock(mutex_);
        lines_.emplace_back(message);
    }

    void writeRaw(std::string_view bytes) override { write(bytes); }

    // The lines since the last call.
    std::vector<std::string> take()
    {
        std::lock_guard lock(mutex_);
        return std::exchange(lines_, {});
    }

private:
    std::mutex mutex_; // guards lines_
    std::vector<std::string> lines_;
};

} // namespace zelvik::testing
