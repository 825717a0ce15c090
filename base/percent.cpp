/*
 * Escapes text for URLs byte by byte, reverses that, and looks up a key in a query string. The
 * lookup splits the query first and decodes afterwards, so an escaped "&" or "=" can't be taken
 * for a separator.
 */
#include "base/percent.h"

#include "base/text.h"

#include <algorithm>
#include <cctype>
#include <fmt/core.h>

namespace zelvik::text {

std::string percentEncode(std::string_view text)
{
    std::string encoded;
    for (unsigned char const c : text) {
        bool const plain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9')
            || std::string_view("-_.~").find(static_cast<char>(c)) != std::string_view::npos;
        if (plain)
            encoded += static_cast<char>(c);
        else
            encoded += fmt::format("%{:02X}", c);
    }
    return encoded;
}

std::string percentDecode(std::string_view text)
{
    // Valid for hexadecimal digits alone, so isDigit() has to come first. The bit 0x20 makes
    // letters lower case: "C" becomes "c", which gives 12.
    auto const digit = [](char c) { return c <= '9' ? c - '0' : (c | 0x20) - 'a' + 10; };
    auto const isDigit = [](char c) { return std::isxdigit(static_cast<unsigned char>(c)) != 0; };
    std::string decoded;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '%' && i + 2 < text.size() && isDigit(text[i + 1]) && isDigit(text[i + 2])) {
            decoded += static_cast<char>(digit(text[i + 1]) * 16 + digit(text[i + 2]));
            i += 2;
        } else {
            decoded += text[i];
        }
    }
    return decoded;
}

std::string queryValue(std::string_view query, std::string_view key)
{
    // "+" is replaced before decoding, so that %2B still yields a plus sign.
    auto const decoded = [](std::string_view part) { return percentDecode(replaceAll(std::string(part), "+", " ")); };
    for (auto const pair : split(query, '&')) {
        // A pair without "=" is a key with an empty value.
        auto const keyEnd = std::min(pair.find('='), pair.size());
        if (decoded(pair.substr(0, keyEnd)) == key)
            return decoded(pair.substr(std::min(keyEnd + 1, pair.size())));
    }
    return {};
}

} // namespace zelvik::text
