#include "testing/real_tools/isolation.h"

#include "testing/private_network.h"

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <fmt/format.h>
#include <sched.h>
#include <sys/mount.h>

namespace zelvik::testing {
namespace {

[[noreturn]] void giveUp(std::string_view step)
{
    fmt::print(stderr, "The real coding tools run only in a network and a user namespace of their own: cannot {}: {}\n",
        step, std::strerror(errno));
    std::exit(1);
}

void writeTo(char const* path, std::string const& text)
{
    int const file = open(path, O_WRONLY);
    if (file < 0 || write(file, text.data(), text.size()) != ssize_t(text.size()))
        giveUp(fmt::format("write {}", path));
    close(file);
}

// Every user may create these namespaces, except where the system forbids it. We become an ordinary user in them, also
// if root started the tests: Claude Code refuses some options to root.
void enterNamespaces()
{
    auto const user = geteuid();
    auto const group = getegid();
    if (unshare(CLONE_NEWUSER | CLONE_NEWNET | CLONE_NEWNS) != 0)
        giveUp("create namespaces");
    writeTo("/proc/self/setgroups", "deny");
    writeTo("/proc/self/uid_map", fmt::format("1000 {} 1", user));
    writeTo("/proc/self/gid_map", fmt::format("1000 {} 1", group));
    if (!bringUpLoopback())
        giveUp("bring up the loopback interface");
}

// The tools read these folders whatever their environment says.
void hideSystemSettings()
{
    for (auto const* const folder : { "/etc/claude-code", "/etc/codex", "/etc/opencode" }) {
        if (mount("none", folder, "tmpfs", MS_RDONLY, nullptr) != 0 && errno != ENOENT)
            giveUp(fmt::format("hide {}", folder));
    }
}

} // namespace

void isolateRealTools()
{
    enterNamespaces();
    hideSystemSettings();
}

} // namespace zelvik::testing
