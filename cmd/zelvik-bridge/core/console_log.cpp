#include "core/console_log.h"

#include "base/time_text.h"
#include "platform/program.h"

namespace zelvik {

std::string logLine(std::string_view prefix, Time time, std::string_view message)
{
    return fmt::format("{}{} {}{}", prefix, formatLogTime(time), message, message.ends_with('\n') ? "" : "\n");
}

void ConsoleLog::write(std::string_view message)
{
    std::lock_guard lock(mutex_);
    writeLocked(logLine("[zelvik-bridge] ", clock_.now(), message));
}

void ConsoleLog::writeRaw(std::string_view bytes)
{
    std::lock_guard lock(mutex_);
    writeLocked(bytes);
}

void ConsoleLog::writeLocked(std::string_view bytes)
{
    // The parent process may have stopped reading. Lines are then dropped, and only the first one waits for the
    // timeout.
    auto const timeout = std::chrono::milliseconds(dropped_ ? 0 : 200);
    dropped_ = !writeAll(descriptor_, bytes, Context::background().withTimeout(timeout));
}

} // namespace zelvik
