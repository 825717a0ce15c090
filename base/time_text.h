// Times and durations as text.
#pragma once

#include "base/clock.h"

#include <string>
#include <string_view>

namespace zelvik {

// "2026-12-26T09:01:50.25Z": UTC, with up to nine digits of the second and no trailing zeros.
std::string formatRfc3339(Time);

// Any offset and any number of digits up to nine. What lies before 1677 or after 2262 reads as the first or the last
// day that Time can hold. Fails with Cause::Syntax.
Result<Time> parseRfc3339(std::string_view);

// "2026/12/26 10:01:50.250000" in local time, as log lines begin.
std::string formatLogTime(Time);

} // namespace zelvik
