/*
 * Splits a name at both kinds of slash and rebuilds it from the segments that count. Both public
 * resolvers share one loop and differ only in whether ".." is refused or removes the segment
 * before it.
 */
#include "web_bundle/relative_name.h"

#include "base/text.h"

#include <vector>

namespace zelvik {
namespace {

constexpr std::string_view separators = "/\\";

// Whether the name starts with a root, a drive or a share.
bool is_absolute(std::string_view name)
{
    // Setting bit 0x20 turns an upper-case ASCII letter into lower case, so "C:" and "c:" both
    // match, while the digit in "7:" stays a digit.
    bool const letter = !name.empty() && ((name[0] | 0x20) >= 'a' && (name[0] | 0x20) <= 'z');
    return name.find_first_of(separators) == 0 || (letter && name.substr(1, 1) == ":");
}

std::optional<std::string> resolve(std::string_view name, bool allow_parent)
{
    if (is_absolute(name))
        return std::nullopt;

    std::vector<std::string> parts;
    while (!name.empty()) {
        auto const part = name.substr(0, name.find_first_of(separators));
        // The last segment has no separator after it, hence the min().
        name.remove_prefix(std::min(part.size() + 1, name.size()));
        if (part == "..") {
            // "a/../../b.js" fails at the second "..", when no segment is left to remove.
            if (!allow_parent || parts.empty())
                return std::nullopt;
            parts.pop_back();
        } else if (!part.empty() && part != ".") {
            parts.emplace_back(part);
        }
    }
    return text::join(parts, "/");
}

} // namespace

std::optional<std::string> normalize_name(std::string_view name)
{
    return resolve(name, false);
}

std::optional<std::string> resolve_name_within(std::string_view name)
{
    return resolve(name, true);
}

std::optional<std::string_view> extension_of(std::string_view name)
{
    // Without a separator, npos + 1 wraps to 0 and the whole name is taken.
    auto const file = name.substr(name.find_last_of(separators) + 1);
    auto const dot = file.rfind('.');
    if (dot == std::string_view::npos || dot == 0)
        return std::nullopt;
    return file.substr(dot + 1);
}

} // namespace zelvik
