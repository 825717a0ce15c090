// The logging interface. The implementation decides the format and the destination.
#pragma once

#include <fmt/core.h>
#include <string_view>
#include <utility>

namespace zelvik {

class Log {
public:
    virtual ~Log() = default;

    // One message, without a line break. Thread-safe; never fails.
    virtual void write(std::string_view message) = 0;

    // Bytes without a prefix or an added line break, such as a child process's output. Only a console shows them.
    virtual void writeRaw(std::string_view) { }

    // log("read {} of {} pages", n, total)
    template <class... Arguments>
    void operator()(fmt::format_string<Arguments...> format, Arguments&&... arguments)
    {
        write(fmt::format(format, std::forward<Arguments>(arguments)...));
    }
};

// Discards every message.
Log& silentLog();

} // namespace zelvik
