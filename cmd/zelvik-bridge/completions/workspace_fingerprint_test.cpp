/*
 * Checks on real folders and repositories which changes alter the fingerprint and which don't.
 * expectEachCounts() applies a series of changes that must each give a new value, and the tests
 * then make changes that must leave it alone, such as ignored files. They end with entries that
 * can't be hashed, because after those the folder yields only an error.
 */
#include "completions/workspace_fingerprint.h"

#include "base/crypto.h"
#include "testing/error_text.h"
#include "testing/git_sandbox.h"

#include <algorithm>
#include <sys/stat.h>

namespace zelvik::completions {
namespace {

namespace fs = std::filesystem;
using testing::errorText;
using testing::GitSandbox;

struct WorkspaceFingerprint : ::testing::Test {
    static std::string fingerprint(Path const& folder)
    {
        // The blank in front checks that the path is trimmed. An empty path arrives as a single
        // blank and must count as none.
        auto const result = lifecycleWorkspaceFingerprint(Context::background(), " " + folder.native());
        return result ? *result : errorText(result);
    }

    // Applies the changes one after another. Each must lead to a fingerprint that was not there before, and repeating
    // the call must not.
    static void expectEachCounts(Path const& folder, std::vector<std::function<void()>> const& changes)
    {
        // The starting value is included, so seen.size() is 1 at the first change and numbers the
        // changes from there.
        std::vector<std::string> seen { fingerprint(folder) };
        for (auto const& change : changes) {
            change();
            auto const now = fingerprint(folder);
            EXPECT_EQ(std::ranges::count(seen, now), 0) << "change " << seen.size();
            EXPECT_EQ(fingerprint(folder), now);
            seen.push_back(now);
        }
    }

    GitSandbox const git;
};

TEST_F(WorkspaceFingerprint, CoversARepositorysCommitChangesAndUntrackedFiles)
{
    auto const folder = git.repository("project");
    GitSandbox::commit(folder, "tracked");
    GitSandbox::commit(folder, ".gitignore", "ignored\n");
    // Without -z, git would quote and escape the name with "ü", and the file would not be found.
    // Its text goes from "1" to "2", so the size stays the same. Removing README leaves the link
    // dangling, which must not fail. The commit at the end records the text that the file already
    // has, so HEAD and the diff change but the file doesn't.
    expectEachCounts(folder,
        {
            [&] { GitSandbox::write(folder / "tracked", "edited\n"); },
            [&] { GitSandbox::write(folder / "new \"ü\".txt", "1"); },
            [&] { GitSandbox::write(folder / "new \"ü\".txt", "2"); },
            [&] { fs::create_symlink("tracked", folder / "link"); },
            [&] { fs::remove(folder / "link"), fs::create_symlink("README", folder / "link"); },
            [&] { fs::remove(folder / "README"); },
            [&] { GitSandbox::commit(folder, "tracked", "edited\n"); },
        });

    auto const before = fingerprint(folder);
    GitSandbox::write(folder / "ignored", "text");
    fs::create_directory(folder / "empty");
    EXPECT_EQ(fingerprint(folder), before);

    // The target has to be read before the link is removed, since the script that takes its place
    // runs the real git.
    auto const realGit = fs::read_symlink(git.bin() / "git");
    fs::remove(git.bin() / "git");
    testing::addProgram(git.bin() / "git", "echo warning: slow >&2; exec " + realGit.native() + " \"$@\"");
    EXPECT_EQ(fingerprint(folder), before) << "git's warnings don't count";

    // Git lists an untracked repository as one entry with a slash at the end, not file by file.
    GitSandbox::git(folder, { "init", "-q", "nested" });
    EXPECT_EQ(fingerprint(folder), R"(workspace path "nested/" is not a regular file)");
}

TEST_F(WorkspaceFingerprint, CoversAllFilesOfAnOrdinaryFolder)
{
    Path const folder = git.home / "folder";
    fs::create_directories(folder / "empty");
    EXPECT_EQ(fingerprint(folder), crypto::sha256Hex(""));

    // The move keeps the contents, so it shows that names count. The last change shows that a .git
    // folder below the top does too.
    expectEachCounts(folder,
        {
            [&] { GitSandbox::write(folder / "a", "1"); },
            [&] { GitSandbox::write(folder / "a", std::string(1 << 20, 'x')); },
            [&] { fs::create_directories(folder / "sub"), fs::rename(folder / "a", folder / "sub" / "a"); },
            [&] { GitSandbox::write(folder / "sub/.git/config", "text"); },
        });
    auto const before = fingerprint(folder);
    GitSandbox::write(folder / ".git/config", "not a repository");
    EXPECT_EQ(fingerprint(folder), before);

    // The fingerprint must fail here without opening the pipe, or the test would hang.
    ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);
    EXPECT_EQ(fingerprint(folder), R"(workspace path "pipe" is not a regular file)");
}

TEST_F(WorkspaceFingerprint, NeedsAFolder)
{
    GitSandbox::write(git.home / "file", "text");
    EXPECT_EQ(fingerprint(""), "workspace is required");
    EXPECT_EQ(fingerprint(git.home / "file"), "workspace is not a directory");
}

} // namespace
} // namespace zelvik::completions
