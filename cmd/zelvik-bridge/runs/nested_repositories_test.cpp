#include "runs/nested_repositories.h"
#include "testing/other_user.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>

namespace zelvik::runs {
namespace {

namespace fs = std::filesystem;

TEST(NestedRepositories, AreRemovedWhateverTheirPermissions)
{
    testing::TemporaryHome const home;
    Path const worktree = home / "worktree";
    for (std::string const folder : { "plain", "read-only", "hidden/deeper", "linked" }) {
        ASSERT_TRUE(makeFolder(worktree / folder / ".git/hooks", Access::Ordinary));
        ASSERT_TRUE(createFile(worktree / folder / ".git/config", "[core]\n", Access::Ordinary));
        ASSERT_TRUE(createFile(worktree / folder / "file", "", Access::Ordinary));
    }
    ASSERT_TRUE(createFile(worktree / ".git", "gitdir: elsewhere\n", Access::Ordinary));
    fs::rename(worktree / "linked", home / "outside");
    fs::create_directory_symlink(home / "outside", worktree / "linked");

    bool const isRoot = geteuid() == 0; // root may do everything
    if (isRoot) {
        for (auto const& entry : fs::recursive_directory_iterator(home.path()))
            ASSERT_EQ(lchown(entry.path().c_str(), testing::otherUser, testing::otherUser), 0);
        ASSERT_EQ(chown(home.path().c_str(), testing::otherUser, testing::otherUser), 0);
        ASSERT_EQ(seteuid(testing::otherUser), 0);
    }
    fs::permissions(worktree / "read-only/.git", fs::perms(0555));
    fs::permissions(worktree / "read-only", fs::perms(0555));
    fs::permissions(worktree / "hidden", fs::perms(0111)); // git finds a repository there all the same
    fs::permissions(worktree, fs::perms(0111));
    auto const removed = removeNestedRepositories(worktree);
    if (isRoot) {
        ASSERT_EQ(seteuid(0), 0);
    }

    EXPECT_TRUE(removed) << removed.error().text();
    for (std::string const folder : { "plain", "read-only", "hidden/deeper" }) {
        EXPECT_FALSE(fs::exists(worktree / folder / ".git")) << folder;
        EXPECT_TRUE(fs::exists(worktree / folder / "file")) << folder;
    }
    EXPECT_TRUE(fs::exists(worktree / ".git")) << "the worktree's own";
    EXPECT_TRUE(fs::exists(home / "outside/.git/config")) << "links are not followed";
}

} // namespace
} // namespace zelvik::runs
