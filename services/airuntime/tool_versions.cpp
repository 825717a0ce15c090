/*
 * Turns version texts into short lists of numbers and compares those, so that the words around the
 * digits don't matter. All comparisons end in compareManagedVersionPrecision(), and differ in how
 * many parts they ask for. Apart from that, the version word can be picked out of a tool's output.
 */
#include "services/airuntime/tool_versions.h"

#include "base/text.h"

#include <algorithm>
#include <charconv>
#include <limits>

namespace zelvik::airuntime {

static constexpr std::size_t maxParts = 3;

std::vector<std::int64_t> numericVersionParts(std::string_view version)
{
    std::vector<std::int64_t> parts;
    while (parts.size() < maxParts) {
        auto const start = version.find_first_of("0123456789");
        if (start == std::string_view::npos)
            break;
        auto part = std::numeric_limits<std::int64_t>::max(); // from_chars leaves it unchanged on overflow
        auto const* end = std::from_chars(version.data() + start, version.data() + version.size(), part).ptr;
        parts.push_back(part);
        // Even on overflow the end pointer is behind the whole run of digits, so its rest isn't
        // read as another part.
        version.remove_prefix(end - version.data());
    }
    return parts;
}

int compareManagedVersion(std::string_view left, std::string_view right)
{
    return compareManagedVersionPrecision(left, right, maxParts);
}

int compareManagedVersionPrecision(std::string_view left, std::string_view right, std::size_t count)
{
    auto leftParts = numericVersionParts(left);
    auto rightParts = numericVersionParts(right);
    // Pads with zeros or cuts off: for a count of 3, "2.1" becomes 2, 1, 0. The vectors then
    // compare part by part from the left.
    leftParts.resize(count);
    rightParts.resize(count);
    return leftParts < rightParts ? -1 : leftParts > rightParts ? 1 : 0;
}

bool managedBeyondTestedMaximum(airuntimeprotocol::AdapterHealth const& health)
{
    // A maximum without digits, such as "latest", gives 0. Both lists are then empty and equal, so
    // no version is beyond it.
    auto const precision = numericVersionParts(health.TestedMaximum).size();
    return compareManagedVersionPrecision(health.Version, health.TestedMaximum, precision) > 0;
}

bool newerVersion(std::string_view candidate, std::string_view current)
{
    return !text::isBlank(candidate) && compareManagedVersion(candidate, current) > 0;
}

std::string extractCLIField(std::string_view output)
{
    constexpr std::string_view blanks = " \t\r\n\v\f";
    // Takes words from the end: "claude 2.1.3 (Claude Code)" drops "Code)" and "(Claude" and stops
    // at "2.1.3".
    for (;;) {
        output = text::trimRight(output, blanks);
        if (output.empty())
            return {};
        auto field = output.substr(output.find_last_of(blanks) + 1); // all of it without a blank
        output.remove_suffix(field.size());
        // A word of only v's gives npos, which min() limits to the word's length; the word is then
        // empty and skipped.
        field.remove_prefix(std::min(field.find_first_not_of("vV"), field.size()));
        if (field.empty() || field[0] < '0' || field[0] > '9')
            continue;
        return std::string(text::trimRight(field, ",;()"));
    }
}

} // namespace zelvik::airuntime
