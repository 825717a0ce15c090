#include "git/push_guard.h"

#include "base/number.h"

#include <algorithm>
#include <fmt/format.h>

namespace zelvik::git {

std::map<std::string, std::string> refusePushes(std::string_view inheritedCount)
{
    // The first sends pushes to a protocol that doesn't exist, whose name git then reports. Remotes with an address of
    // their own for pushes don't notice that; they would have to accept signed pushes, which hosts don't.
    constexpr std::pair<std::string_view, std::string_view> settings[] = {
        { "url.pushing-is-refused-the-user-opens-a-pull-request://.pushInsteadOf", "" },
        { "push.gpgSign", "true" },
    };
    auto count = std::max(0, text::toNumber<int>(inheritedCount).value_or(0));
    std::map<std::string, std::string> variables;
    for (auto const& [key, value] : settings) {
        variables.emplace(fmt::format("GIT_CONFIG_KEY_{}", count), key);
        variables.emplace(fmt::format("GIT_CONFIG_VALUE_{}", count), value);
        ++count;
    }
    variables.emplace("GIT_CONFIG_COUNT", std::to_string(count));
    return variables;
}

} // namespace zelvik::git
