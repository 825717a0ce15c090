// Where a part of the program writes its lines. What a line looks like and where it goes is the log's business.
#pragma once

#include <fmt/core.h>
#include <string_view>
#include <utility>

namespace zelvik {

class Log {
public:
    virtual ~Log() = default;

    // One message, without a line break. Safe from every thread; never fails towards the caller.
    virtual void write(std::string_view message) = 0;

    // log("read {} of {} pages", n, total)
    template <class... Arguments>
    void operator()(fmt::format_string<Arguments...> format, Arguments&&... arguments)
    {
        write(fmt::format(format, std::forward<Arguments>(arguments)...));
    }
};

// Takes every line and keeps none.
Log& silentLog();

} // namespace zelvik
