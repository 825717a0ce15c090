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
    // Whoever started us may have stopped reading. Lines are then lost, and only the first of them is waited for.
    auto const patience = std::chrono::milliseconds(lost_ ? 0 : 200);
    lost_ = !writeAll(descriptor_, bytes, Context::background().withTimeout(patience));
}

} // namespace zelvik
