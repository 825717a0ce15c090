// Quotes a text as one word of a shell command.
#pragma once

#include <string>
#include <string_view>

namespace zelvik::launch {

std::string posixQuote(std::string_view text);
std::string powershellQuote(std::string_view text);

} // namespace zelvik::launch
