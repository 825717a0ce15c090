// A log that writes to standard output or standard error.
#pragma once

#include "base/log.h"
#include "platform/program.h"

namespace zelvik {

class ConsoleLog final : public Log {
public:
    explicit ConsoleLog(int descriptor) // 1 or 2
        : descriptor_(descriptor)
    {
    }

    void write(std::string_view message) override { (void)writeAll(descriptor_, fmt::format("{}\n", message)); }

private:
    int const descriptor_;
};

} // namespace zelvik
