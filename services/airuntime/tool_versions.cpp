#include "services/airuntime/tool_versions.h"

#include <charconv>
#include <limits>

namespace zelvik::airuntime {

std::vector<std::int64_t> numericVersionParts(std::string_view version)
{
    constexpr std::size_t maxParts = 3;
    std::vector<std::int64_t> parts;
    while (parts.size() < maxParts) {
        auto const start = version.find_first_of("0123456789");
        if (start == std::string_view::npos)
            break;
        auto part = std::numeric_limits<std::int64_t>::max(); // from_chars leaves it unchanged on overflow
        auto const* end = std::from_chars(version.data() + start, version.data() + version.size(), part).ptr;
        parts.push_back(part);
        version.remove_prefix(end - version.data());
    }
    return parts;
}

int compareManagedVersionPrecision(std::string_view left, std::string_view right, std::size_t count)
{
    auto leftParts = numericVersionParts(left);
    auto rightParts = numericVersionParts(right);
    leftParts.resize(count);
    rightParts.resize(count);
    return leftParts < rightParts ? -1 : leftParts > rightParts ? 1 : 0;
}

bool managedBeyondTestedMaximum(airuntimeprotocol::AdapterHealth const& health)
{
    auto const precision = numericVersionParts(health.TestedMaximum).size();
    return compareManagedVersionPrecision(health.Version, health.TestedMaximum, precision) > 0;
}

} // namespace zelvik::airuntime
