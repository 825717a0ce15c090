// Percent-encoding for URLs.
#pragma once

#include <string>
#include <string_view>

namespace zelvik::text {

std::string percentEncode(std::string_view); // all but letters, digits, "-", "_", "." and "~"
std::string percentDecode(std::string_view); // an invalid escape is kept unchanged

// The first value of a key in "a=1&b=x+y", decoded; empty when there is none.
std::string queryValue(std::string_view query, std::string_view key);

} // namespace zelvik::text
