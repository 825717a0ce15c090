#include "platform/files.h"

#include "testing/temporary_home.h"

#include <atomic>
#include <csignal>
#include <fstream>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <thread>

namespace zelvik {
namespace {

using testing::TemporaryHome;

unsigned permissions(Path const& path)
{
    return unsigned(std::filesystem::status(path).permissions());
}

std::size_t entryCount(Path const& folder)
{
    return std::size_t(std::distance(std::filesystem::directory_iterator(folder), {}));
}

// Simulates a full disk: while this object exists, writes beyond a few bytes fail.
class FullDisk {
public:
    FullDisk()
    {
        getrlimit(RLIMIT_FSIZE, &old_);
        rlimit const small { 10, old_.rlim_max };
        setrlimit(RLIMIT_FSIZE, &small);
    }
    ~FullDisk()
    {
        setrlimit(RLIMIT_FSIZE, &old_);
        std::signal(SIGXFSZ, oldHandler_);
    }

private:
    rlimit old_ {};
    void (*oldHandler_)(int) = std::signal(SIGXFSZ, SIG_IGN);
};

TEST(Files, ReadWhatWasWritten)
{
    TemporaryHome const home;
    std::string const bytes = std::string("a\0b\r\n", 5) + std::string(200'000, 'x');
    ASSERT_TRUE(replaceFile(home / "file", bytes, Access::Private));
    EXPECT_EQ(readFile(home / "file").value(), bytes);
    ASSERT_TRUE(replaceFile(home / "file", "", Access::Private));
    EXPECT_EQ(readFile(home / "file").value(), "");
    EXPECT_FALSE(readFile("/proc/self/status").value().empty()) << "a file whose size reads as 0";
}

// A repository or a container can put any of these where a program expects a small file.
TEST(Files, ReadNothingEndless)
{
    TemporaryHome const home;
    ASSERT_EQ(mkfifo((home / "pipe").c_str(), 0600), 0);
    std::filesystem::create_symlink("/dev/zero", home / "device");
    std::ofstream(home / "sparse").close();
    std::filesystem::resize_file(home / "sparse", std::uintmax_t(1) << 40);
    for (auto const& [name, reason] :
        std::initializer_list<std::pair<char const*, char const*>> { { "pipe", "not a regular file" },
            { "device", "not a regular file" }, { "sparse", "the file is too large" } }) {
        auto const path = home / name;
        EXPECT_EQ(readFile(path).error().text(), fmt::format("read {}: {}", path.native(), reason));
    }
}

TEST(Files, ErrorsNameThePathAndTheCause)
{
    TemporaryHome const home;
    std::string const missing = (home / "none" / "file").native();
    auto const failure = readFile(missing).error();
    EXPECT_TRUE(failure.is(Cause::NotFound));
    EXPECT_EQ(failure.text(), "open " + missing + ": no such file or directory");
    EXPECT_EQ(replaceFile(missing, "x", Access::Private).error().text(), failure.text());

    auto const folder = readFile(home.path()).error();
    EXPECT_EQ(folder.text(), "read " + home.path().native() + ": is a directory");
    EXPECT_TRUE(folder.is(Cause::System));
    EXPECT_EQ(folder.code(), EISDIR);

    EXPECT_FALSE(replaceFile(home / std::string("a\0b", 3), "x", Access::Private));
    EXPECT_EQ(entryCount(home.path()), 0) << "no file \"a\" either";
}

TEST(Files, KeepPermissionsWhenReplaced)
{
    TemporaryHome const home;
    ASSERT_TRUE(replaceFile(home / "private", "1", Access::Private));
    ASSERT_TRUE(replaceFile(home / "ordinary", "1", Access::Ordinary));
    EXPECT_EQ(permissions(home / "private"), 0600);
    EXPECT_EQ(permissions(home / "ordinary"), 0644);

    ASSERT_TRUE(replaceFile(home / "private", "2", Access::Ordinary));
    EXPECT_EQ(permissions(home / "private"), 0600);
    EXPECT_EQ(readFile(home / "private").value(), "2");

    // A secret can be saved into a file that the user has created.
    std::filesystem::permissions(home / "ordinary", std::filesystem::perms(0775));
    ASSERT_TRUE(replaceFile(home / "ordinary", "secret", Access::Private));
    EXPECT_EQ(permissions(home / "ordinary"), 0700);
}

TEST(Files, ReplaceFollowsSymbolicLinks)
{
    TemporaryHome const home;
    ASSERT_TRUE(makeFolder(home / "dotfiles", Access::Private));
    std::filesystem::create_symlink("dotfiles/second", home / "first");
    std::filesystem::create_symlink("real", home / "dotfiles" / "second");

    for (std::string const content : { "created", "replaced" }) {
        ASSERT_TRUE(replaceFile(home / "first", content, Access::Private));
        EXPECT_EQ(readFile(home / "dotfiles" / "real").value(), content);
        EXPECT_TRUE(std::filesystem::is_symlink(home / "first"));
    }
    EXPECT_TRUE(createFile(home / "first", "", Access::Private).error().is(Cause::AlreadyExists));

    std::filesystem::create_symlink("loop", home / "loop");
    EXPECT_FALSE(replaceFile(home / "loop", "x", Access::Private));
    EXPECT_TRUE(std::filesystem::is_symlink(home / "loop"));
}

TEST(Files, KeepTheirContentWhenTheDiskIsFull)
{
    TemporaryHome const home;
    ASSERT_TRUE(replaceFile(home / "file", "old", Access::Private));
    {
        FullDisk const full;
        EXPECT_FALSE(replaceFile(home / "file", "much longer than there is room for", Access::Private));
        EXPECT_FALSE(createFile(home / "new", "much longer than there is room for", Access::Private));
    }
    EXPECT_EQ(readFile(home / "file").value(), "old");
    EXPECT_EQ(entryCount(home.path()), 1) << "nothing half-written is left behind";
}

TEST(Files, OnlyRegularFilesAreReplaced)
{
    TemporaryHome const home;
    ASSERT_TRUE(makeFolder(home / "folder", Access::Private));
    EXPECT_FALSE(replaceFile(home / "folder", "x", Access::Private));

    ASSERT_EQ(mkfifo((home / "pipe").c_str(), 0600), 0);
    EXPECT_FALSE(replaceFile(home / "pipe", "x", Access::Private)) << "/dev/null would be lost this way";
    EXPECT_TRUE(std::filesystem::is_fifo(home / "pipe"));
    EXPECT_EQ(entryCount(home.path()), 2);
}

TEST(Files, ConcurrentCreationHasOneWinner)
{
    TemporaryHome const home;
    std::atomic<int> created = 0;
    {
        std::vector<std::jthread> starters;
        for (int i = 0; i < 8; ++i) {
            starters.emplace_back([&, content = std::string(100'000, char('a' + i))] {
                auto const result = createFile(home / "key", content, Access::Private);
                created += result.has_value();
                EXPECT_TRUE(result || result.error().is(Cause::AlreadyExists));
                auto const winner = readFile(home / "key").value();
                EXPECT_EQ(winner, std::string(100'000, winner[0]));
            });
        }
    }
    EXPECT_EQ(created, 1);
    EXPECT_EQ(permissions(home / "key"), 0600);
    EXPECT_EQ(entryCount(home.path()), 1);
}

TEST(Folders, AreCreatedWithTheirParents)
{
    TemporaryHome const home;
    ASSERT_TRUE(makeFolder(home / "a" / "b" / "", Access::Private));
    EXPECT_EQ(permissions(home / "a"), 0700);
    EXPECT_EQ(permissions(home / "a" / "b"), 0700);

    ASSERT_TRUE(makeFolder(home / "a" / "c", Access::Ordinary));
    EXPECT_EQ(permissions(home / "a" / "c"), 0755);
    EXPECT_EQ(permissions(home / "a"), 0700) << "an existing folder keeps its permissions";

    ASSERT_TRUE(createFile(home / "file", "", Access::Private));
    for (Path const& blocked : { home / "file", home / "file" / "below" })
        EXPECT_EQ(makeFolder(blocked, Access::Private).error().code(), ENOTDIR);
}

TEST(Folders, AreRemovedRecursively)
{
    TemporaryHome const home;
    ASSERT_TRUE(makeFolder(home / "outside", Access::Private));
    ASSERT_TRUE(createFile(home / "outside" / "file", "", Access::Private));
    ASSERT_TRUE(makeFolder(home / "old" / "below", Access::Private));
    std::filesystem::create_symlink(home / "outside", home / "old" / "link");

    EXPECT_TRUE(removeAll(home / "old"));
    EXPECT_FALSE(std::filesystem::exists(home / "old"));
    EXPECT_TRUE(readFile(home / "outside" / "file")) << "links are removed, not followed";
    EXPECT_TRUE(removeAll(home / "old")) << "a missing path is not an error";
}

TEST(Files, SyncFolderHandlesEveryFileType)
{
    TemporaryHome const home;
    EXPECT_TRUE(syncFolder(home.path()));
    ASSERT_TRUE(makeFolder(home / "a/b", Access::Ordinary));
    ASSERT_TRUE(createFile(home / "a/b/file", "text", Access::Ordinary));
    std::filesystem::create_symlink("nowhere", home / "link");
    ASSERT_EQ(mkfifo((home / "pipe").c_str(), 0600), 0); // opening it would wait for a writer
    EXPECT_TRUE(syncFolder(home.path()));
    EXPECT_TRUE(syncFolder(home / "gone").error().is(Cause::NotFound));
}

TEST(FileLock, ExcludesThreadsAndIsReleasedOnDestruction)
{
    TemporaryHome const home;
    Path const file = home / "log.lock";
    std::atomic<int> writers = 0;
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; ++i) {
            threads.emplace_back([&] {
                for (int round = 0; round < 50; ++round) {
                    auto const lock = FileLock::acquire(file);
                    ASSERT_TRUE(lock);
                    EXPECT_EQ(++writers, 1);
                    --writers;
                }
            });
        }
    }
    EXPECT_EQ(permissions(file), 0600);

    auto held = FileLock::tryAcquire(file);
    ASSERT_TRUE(held);
    FileLock moved = std::move(*held);
    EXPECT_TRUE(FileLock::tryAcquire(file).error().is(Cause::AlreadyExists));
    moved = FileLock::acquire(home / "another").value();
    EXPECT_TRUE(FileLock::tryAcquire(file));
}

} // namespace
} // namespace zelvik
