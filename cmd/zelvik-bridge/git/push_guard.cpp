#include "git/push_guard.h"

#include "git/git_command.h"

namespace zelvik::git {

std::map<std::string, std::string> refusePushes(std::string_view inheritedCount)
{
    // The first sends pushes to a protocol that doesn't exist, whose name git then reports. Remotes with an address of
    // their own for pushes don't notice that; they would have to accept signed pushes, which hosts don't.
    return settingVariables(inheritedCount,
        {
            { "url.pushing-is-refused-the-user-opens-a-pull-request://.pushInsteadOf", "" },
            { "push.gpgSign", "true" },
        });
}

} // namespace zelvik::git
