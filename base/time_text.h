// Formatting and parsing of times.
#pragma once

#include "base/clock.h"

#include <string>
#include <string_view>

namespace zelvik {

// "2026-12-26T09:01:50.25Z": UTC, with up to nine digits of the second and no trailing zeros.
std::string formatRfc3339(Time);

// The same in local time: "2026-12-26T10:01:50.25+01:00", or with "Z" where the offset is zero.
std::string formatLocalRfc3339(Time);

// Accepts any offset and up to nine fractional digits. Dates before 1677 or after 2262 are clamped to the range of
// Time. Fails with Cause::Syntax.
Result<Time> parseRfc3339(std::string_view);

// Parses the Date header of a response, such as "Sat, 26 Dec 2026 09:01:50 GMT". Fails with Cause::Syntax.
Result<Time> parseHttpDate(std::string const&);

// "2026/12/26 10:01:50.250000" in local time, for log lines.
std::string formatLogTime(Time);

// "1h30m0s", "2m0s", "1.5s" or "250ms".
std::string formatDuration(Duration);

} // namespace zelvik
