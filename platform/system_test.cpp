#include "platform/system.h"

#include "testing/temporary_home.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

namespace zelvik {
namespace {

// Sets an environment variable for the lifetime of this object.
class ScopedVariable {
public:
    ScopedVariable(char const* name, std::string const& value)
        : name_(name)
        , old_(environment(name))
    {
        EXPECT_TRUE(setEnvironment(name, value));
    }
    ~ScopedVariable() { (void)setEnvironment(name_, old_); }

private:
    char const* name_;
    std::string old_;
};

TEST(System, FindsDataFolders)
{
    ScopedVariable const home("HOME", "/home/ada");
    {
        ScopedVariable const roaming("APPDATA", "");
        ScopedVariable const local("LOCALAPPDATA", "");
        EXPECT_EQ(roamingDataFolder().value(), "/home/ada/AppData/Roaming");
        EXPECT_EQ(localDataFolder().value(), "/home/ada/AppData/Local");

        ScopedVariable const noHome("HOME", "");
        EXPECT_FALSE(homeFolder());
        EXPECT_FALSE(roamingDataFolder());
        EXPECT_FALSE(localDataFolder());
    }
    ScopedVariable const noHome("HOME", "");
    ScopedVariable const roaming("APPDATA", "/roaming");
    ScopedVariable const local("LOCALAPPDATA", "/local");
    EXPECT_EQ(roamingDataFolder().value(), "/roaming");
    EXPECT_EQ(localDataFolder().value(), "/local");
}

TEST(System, FindsProgramsInPath)
{
    testing::TemporaryHome const home;
    for (char const* folder : { "empty", "first", "second", "second/folder" })
        ASSERT_TRUE(makeFolder(home / folder, Access::Private));
    for (char const* program : { "first/note", "second/note", "second/tool" })
        ASSERT_TRUE(createFile(home / program, "", Access::Private));
    chmod((home / "second" / "note").c_str(), 0700);
    chmod((home / "second" / "tool").c_str(), 0700);

    std::string const path
        = (home / "empty").native() + ":" + (home / "first").native() + "::second:" + (home / "second").native();
    EXPECT_EQ(findProgram("tool", path), home / "second" / "tool");
    EXPECT_EQ(findProgram("note", path), home / "second" / "note") << "the first match is not executable";
    EXPECT_EQ(findProgram("folder", path), std::nullopt);
    EXPECT_EQ(findProgram("", path), std::nullopt);
    EXPECT_EQ(findProgram("tool", ""), std::nullopt);
    EXPECT_EQ(findProgram((home / "second" / "tool").native(), ""), home / "second" / "tool");
    EXPECT_EQ(findProgram((home / "first" / "note").native(), ""), std::nullopt);

    auto const here = std::filesystem::current_path();
    std::filesystem::current_path(home / "second");
    EXPECT_EQ(findProgram("tool", ":."), std::nullopt) << "relative entries are ignored";
    std::filesystem::current_path(here);
    EXPECT_TRUE(findProgram("sh"));
}

TEST(System, ReportsDiskSpaceMemoryAndExecutable)
{
    EXPECT_GT(freeDiskBytes("/").value(), 0);
    EXPECT_TRUE(freeDiskBytes("/none").error().is(Cause::NotFound));
    EXPECT_FALSE(freeDiskBytes(std::string("/\0", 2)));
    EXPECT_GT(totalMemoryBytes().value(), 64 << 20);
    EXPECT_EQ(executablePath().value().filename(), "platform_test");
    EXPECT_FALSE(setEnvironment("A=B", "c"));
}

} // namespace
} // namespace zelvik
