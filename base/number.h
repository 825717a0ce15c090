// Reads whole numbers from text.
#pragma once

#include <charconv>
#include <concepts>
#include <optional>
#include <string_view>

namespace zelvik::text {

// The number if the whole text is one that fits: decimal digits, after a "-" if the type is signed. No white space, no
// "+".
template <std::integral Number>
std::optional<Number> toNumber(std::string_view text, int base = 10)
{
    Number number {};
    auto const [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
    if (error != std::errc() || end != text.data() + text.size())
        return std::nullopt;
    return number;
}

} // namespace zelvik::text
