/*
 * Compares the workspace fingerprint with the git commands and the hashing that it can't do
 * without. measure builds a repository of 20,000 files, of which a given number stay untracked,
 * and then times both ways on it in alternating rounds. It runs once with a single untracked file
 * and once with 10,000, since untracked files have to be read and hashed one by one.
 */
#include "base/crypto.h"
#include "base/text.h"
#include "benchmarks.h"
#include "completions/workspace_fingerprint.h"
#include "figures.h"
#include "testing/git_sandbox.h"

#include <fstream>

namespace zelvik::bench {

namespace {

using testing::GitSandbox;

constexpr int files = 20'000;

std::string contentOf(int file)
{
    std::string content;
    for (int line = 0; line < 100; ++line)
        content += fmt::format("int value_{} = {};\n", line, file * line);
    return content;
}

// The least that the fingerprint takes: git, and a digest of the untracked files.
Result<double> timeGitAndHashing(Path const& folder)
{
    // The work is a lambda of its own so that TRY can leave it early, while the outcome gets past
    // timed(), which ignores return values.
    Result<> outcome;
    auto const work = [&]() -> Result<> {
        std::string listed;
        // Each command overwrites `listed`, so ls-files has to stay last: the loop below needs its
        // output.
        for (std::vector<std::string> const& arguments : {
                 std::vector<std::string> { "rev-parse", "--is-inside-work-tree" },
                 { "rev-parse", "HEAD" },
                 { "diff", "--binary", "--no-ext-diff", "HEAD", "--" },
                 { "ls-files", "--others", "--exclude-standard", "-z" },
             })
            listed
                = TRY(run(Context::background(), { .program = "git", .arguments = arguments, .folder = folder })).out;
        crypto::Sha256 digest;
        std::string content;
        // With -z, git ends every name with a null character. The last one is trimmed, or the
        // split would give an empty name at the end. The length 1 is needed because "\0" alone
        // would count as an empty string.
        for (auto const name : text::split(text::trimRight(listed, { "\0", 1 }), '\0')) {
            std::ifstream file(folder / name, std::ios::binary);
            content.assign(std::istreambuf_iterator(file), {});
            digest.add(content);
        }
        // Finishing the digest here makes it part of the measured time.
        if (digest.hex().empty())
            return fail("no digest");
        return {};
    };
    auto const time = timed([&] { outcome = work(); });
    TRY(outcome);
    return time;
}

Result<double> timeFingerprint(Path const& folder)
{
    Result<std::string> fingerprint;
    auto const time = timed(
        [&] { fingerprint = completions::lifecycleWorkspaceFingerprint(Context::background(), folder.native()); });
    TRY(std::move(fingerprint));
    return time;
}

// `untracked` must be at least 1: with 0, the loop would end before the commit.
Result<> measure(GitSandbox const& git, int untracked)
{
    auto const folder = git.repository(fmt::format("untracked-{}", untracked));
    for (int file = 0; file < files; ++file) {
        // Whatever is written from here on stays untracked. With 1, files 0 to 19,998 are
        // committed and only 19,999 is left over.
        if (file == files - untracked) {
            GitSandbox::git(folder, { "add", "." });
            GitSandbox::git(folder, { "commit", "-q", "-m", "Add files" });
        }
        // Spreads the files over 100 folders of 200 each: file 12345 becomes 45/12345.c.
        auto const name = folder / fmt::format("{}/{}.c", file % 100, file);
        std::filesystem::create_directories(name.parent_path());
        std::ofstream(name) << contentOf(file);
    }
    std::vector<double> ours, least;
    // Both ways take turns, so a change in the computer's load affects them alike.
    for (int round = 0; round < 7; ++round) {
        ours.push_back(TRY(timeFingerprint(folder)));
        least.push_back(TRY(timeGitAndHashing(folder)));
    }
    print({ fmt::format("Fingerprint of 20,000 files, {} untracked", untracked), formatTime(median(ours)),
        formatTime(median(least)), "git and hashing alone", "1.3 times", median(ours) <= 1.3 * median(least) });
    return {};
}

Result<> measureFingerprint()
{
    GitSandbox const git;
    TRY(measure(git, 1));
    return measure(git, 10'000);
}

Benchmark const benchmark("fingerprint", measureFingerprint);

} // namespace

} // namespace zelvik::bench
