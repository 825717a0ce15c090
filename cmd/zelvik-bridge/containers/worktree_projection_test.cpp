#include "containers/worktree_projection.h"

#include "testing/error_text.h"
#include "testing/git_sandbox.h"

#include <gmock/gmock.h>

namespace zelvik::containers {
namespace {

using testing::errorText;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::StartsWith;

struct WorktreeProjectionTest : ::testing::Test, testing::GitSandbox {
    WorktreeProjectionTest() { std::filesystem::create_directory(temporary); }

    Path const temporary = home / "tmp";
    testing::EnvironmentVariable const temporaryFolder { "TMPDIR", temporary.native() };
};

// Each mount as "host container", with the host's path relative to the home folder.
std::string describe(WorktreeProjection const& projection, Path const& home)
{
    std::string text;
    for (auto const& [host, container, isReadOnly] : projection.Mounts) {
        auto const source = isReadOnly && host.native().find("zelvik-sandbox-git-") != std::string::npos
            ? host.filename()
            : host.lexically_relative(home);
        text += fmt::format("{} {}{}\n", source.native(), container, isReadOnly ? " ro" : "");
    }
    return text;
}

TEST_F(WorktreeProjectionTest, ShowsALinkedWorktreeWithoutItsSecrets)
{
    auto const source = repository("source");
    git(source, { "remote", "add", "origin", "https://ada:pa55@git.example/app" });
    write(source / ".git/modules/part/config", "[remote \"origin\"]\nurl = https://ada:pa55@git.example/part\n");
    auto const worktree = home / "work tree";
    git(source, { "worktree", "add", "-q", "-b", "work", worktree.native() });

    auto projection = ProjectWorktree(worktree / "").value();
    EXPECT_EQ(describe(*projection, home.path()),
        "work tree /workspace\nsource/.git /repo-git ro\ngit /workspace/.git ro\nconfig /repo-git/config ro\n"
        "modules /repo-git/modules ro\n");
    EXPECT_EQ(readFile(projection->Mounts[2].Host).value(), "gitdir: /repo-git/worktrees/work-tree\n");
    auto const configuration = projection->Mounts[3].Host.native();
    EXPECT_EQ(git({}, { "config", "--file", configuration, "core.repositoryformatversion" }), "0");
    EXPECT_THAT(readFile(configuration).value(), Not(HasSubstr("pa55")));
    EXPECT_TRUE(std::filesystem::is_empty(projection->Mounts[4].Host));

    projection.reset();
    EXPECT_TRUE(std::filesystem::is_empty(temporary));
}

TEST_F(WorktreeProjectionTest, ProtectsAnOrdinaryRepository)
{
    auto const projection = ProjectWorktree(repository("source")).value();
    EXPECT_EQ(describe(*projection, home.path()),
        "source /workspace\nsource/.git /workspace/.git ro\nconfig /workspace/.git/config ro\n");
}

TEST_F(WorktreeProjectionTest, RefusesABrokenWorktree)
{
    auto const worktree = home / "worktree";
    write(home / "elsewhere/commondir", "../common\n");
    struct {
        std::string git;
        std::string error;
    } const cases[] = {
        { "gitdir:\n", "malformed .git file in " + worktree.native() },
        { "gitdir: ../elsewhere\n",
            fmt::format("worktree git dir {0}/elsewhere is outside common git dir {0}/common", home.path().native()) },
    };
    std::filesystem::create_directory(worktree);
    EXPECT_THAT(errorText(ProjectWorktree(worktree)), StartsWith("not a git worktree: "));
    for (auto const& [content, error] : cases) {
        write(worktree / ".git", content);
        EXPECT_EQ(errorText(ProjectWorktree(worktree)), error);
    }
    EXPECT_TRUE(std::filesystem::is_empty(temporary));
}

} // namespace
} // namespace zelvik::containers
