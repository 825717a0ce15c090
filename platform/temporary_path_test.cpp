#include "platform/temporary_path.h"

#include "testing/environment_variable.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

namespace zelvik {
namespace {

using ::testing::UnorderedElementsAre;

TEST(TemporaryPathTest, GoesWithItsOwnerAndSurvivesTheCleaningOfOthers)
{
    testing::TemporaryHome const home;
    testing::EnvironmentVariable const temporary("TMPDIR", home.path().native());
    auto const names = [&] {
        std::vector<std::string> found;
        for (auto const& entry : std::filesystem::directory_iterator(home.path()))
            found.push_back(entry.path().filename());
        return found;
    };
    // Left by processes that were killed.
    ASSERT_TRUE(makeFolder(home / "secret-folder/inner", Access::Private));
    ASSERT_TRUE(createFile(home / "secret-folder/inner/key", "key", Access::Private));
    ASSERT_TRUE(createFile(home / "picture-1", "png", Access::Private));
    ASSERT_TRUE(createFile(home / "kept", "", Access::Private));
    std::filesystem::create_symlink("kept", home / "secret-link");
    {
        auto folder = TemporaryPath::createFolder("secret-").value();
        auto const moved = std::move(folder);
        auto const file = TemporaryPath::createFile(home / "picture-2", "png").value();
        EXPECT_EQ(readFile(file.path()).value(), "png");
        EXPECT_TRUE(TemporaryPath::createFile(home / "picture-2", "").error().is(Cause::AlreadyExists));
        struct stat status { };
        EXPECT_EQ(stat(file.path().c_str(), &status), 0);
        EXPECT_EQ(status.st_mode & 0777, 0600u);

        removeLeftPaths(home.path(), { "secret-", "picture-" });
        EXPECT_THAT(
            names(), UnorderedElementsAre("kept", "secret-link", "picture-2", moved.path().filename().native()));
    }
    EXPECT_THAT(names(), UnorderedElementsAre("kept", "secret-link"));
    removeLeftPaths(home / "missing", { "" });
}

} // namespace
} // namespace zelvik
