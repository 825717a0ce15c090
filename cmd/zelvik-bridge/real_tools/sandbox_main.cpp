// main() of the test with a real container engine.

#include "testing/other_user.h"
#include "testing/temporary_home.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <grp.h>
#include <sched.h>
#include <sys/mount.h>

namespace zelvik {
namespace {

using testing::otherUser;

void check(bool succeeded, std::string const& step)
{
    if (succeeded)
        return;
    std::perror(step.c_str());
    std::exit(1);
}

// Only this process and its children see the changed file.
void appendLine(Path const& file, std::string const& line)
{
    testing::TemporaryHome const temporary;
    auto const changed = temporary / file.filename();
    check(createFile(changed, readFile(file).value_or("") + line + "\n", Access::Ordinary).has_value(), changed);
    check(mount(changed.c_str(), file.c_str(), nullptr, MS_BIND, nullptr) == 0, "replace " + file.native());
}

// Lets the user reach a folder below one that is closed to others, such as /root.
void open(Path const& folder)
{
    Path closed;
    for (Path parent; auto const& part : folder.parent_path()) {
        parent /= part;
        using std::filesystem::perms;
        if (closed.empty() && (std::filesystem::status(parent).permissions() & perms::others_exec) == perms::none)
            closed = parent;
    }
    if (closed.empty())
        return;
    int const original = ::open(folder.c_str(), O_PATH | O_CLOEXEC);
    check(mount("none", closed.c_str(), "tmpfs", 0, "mode=755") == 0, "hide " + closed.native());
    check(makeFolder(folder, Access::Ordinary).has_value(), folder);
    auto const source = fmt::format("/proc/self/fd/{}", original);
    check(mount(source.c_str(), folder.c_str(), nullptr, MS_BIND, nullptr) == 0, "open " + folder.native());
}

// Podman works without root only for a user who has further user ids, and Claude Code does not work for root.
void becomeOrdinaryUser()
{
    if (unshare(CLONE_NEWNS) != 0 || mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0) {
        std::perror("The tests of the sandbox are skipped, because no container can start here");
        std::exit(0);
    }
    open(ZELVIK_SOURCE);
    appendLine("/etc/passwd", fmt::format("zelvik-test:x:{0}:{0}::/nonexistent:/bin/sh", otherUser));
    for (auto const* const file : { "/etc/subuid", "/etc/subgid" })
        appendLine(file, "zelvik-test:1000000:65536");
    check(setgroups(0, nullptr) == 0 && setresgid(otherUser, otherUser, otherUser) == 0
            && setresuid(otherUser, otherUser, otherUser) == 0,
        "become an ordinary user");
}

} // namespace
} // namespace zelvik

int main(int count, char** arguments)
{
    testing::InitGoogleMock(&count, arguments);
    if (geteuid() == 0)
        zelvik::becomeOrdinaryUser();
    return RUN_ALL_TESTS();
}
