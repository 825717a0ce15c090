#include "services/codingtools/host_programs.h"

#include "testing/fake_tools.h"
#include "testing/script.h"

#include <gmock/gmock.h>

namespace zelvik::codingtools {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

Context const forever = Context::background();

class HostProgramsTest : public ::testing::Test {
protected:
    // A program that was changed this many hours ago.
    Path add(Path const& path, int age, std::string const& script = "") const
    {
        auto const full = tools.home() / path;
        testing::addProgram(full, script);
        std::filesystem::last_write_time(full, std::filesystem::file_time_type() + std::chrono::hours(100 - age));
        return full;
    }

    Environment environment(std::vector<std::string> const& more = {}) const
    {
        auto entries = tools.environment();
        entries.insert(entries.end(), more.begin(), more.end());
        return Environment(entries);
    }

    testing::FakeTools tools;
};

TEST_F(HostProgramsTest, ThePathComesFirstAndThenTheNewestCopyInTheInstallPlaces)
{
    auto const withData = environment({ "APPDATA=" + (tools.home() / "data").native() });
    EXPECT_THAT(installedCopies(withData, "claude"), IsEmpty());
    auto const local = add(".local/bin/claude", 2);
    auto const shim = add("data/npm/claude.cmd", 2);
    auto const program = add("AppData/Local/Programs/claude/claude.exe", 1);
    auto const inPath = add("bin/claude", 50);
    EXPECT_THAT(installedCopies(withData, "claude"), ElementsAre(inPath, program, shim, local));

    // The desktop application's copies come before the others.
    Path const bin = "AppData/Local/Programs/OpenAI/Codex/bin";
    auto const installed = add(".local/bin/codex", 0);
    auto const older = add(bin / "1.0/codex.exe", 60);
    auto const newer = add(bin / "1.2/codex.exe", 50);
    std::filesystem::create_directory_symlink(newer.parent_path(), tools.home() / bin / "current");
    EXPECT_THAT(installedCopies(withData, "codex"), ElementsAre(newer, older, installed));
}

TEST_F(HostProgramsTest, OpenCodeIsFoundWhetherOrNotItCameWithTheDesktopShell)
{
    auto const staged = tools.home() / "staged";
    auto const withFolder = environment({ "OPENCODE_DIR=" + staged.native() });
    auto const found = [&] { return findWorkingProgram(forever, withFolder, "opencode"); };
    EXPECT_EQ(found(), "");

    // Each is preferred to the ones before it.
    ASSERT_TRUE(makeFolder(staged / "active/1/opencode.exe", Access::Private));
    for (auto const* path :
        { ".opencode/bin/opencode", "bin/opencode.exe", "bin/opencode", "staged/active/2/opencode.exe",
            "staged/active/10/opencode", "staged/opencode", "staged/opencode.exe", "staged/active/opencode" })
        EXPECT_EQ(found(), add(path, 1));
}

TEST_F(HostProgramsTest, ACopyThatDoesNotRunIsPassedOver)
{
    add("bin/codex", 0, "exit 1");
    add(".local/bin/codex.exe", 1, "echo broken >&2; exit 127");
    auto const working = add(".local/bin/codex", 2, R"([ "$*" = --version ])");
    EXPECT_EQ(findWorkingProgram(forever, environment(), "codex"), working);

    auto const slow = add("slow", 0, "exec /bin/sleep 1000");
    auto const start = SteadyClock::now();
    EXPECT_FALSE(programWorks(forever.withTimeout(10ms), environment(), slow));
    EXPECT_LT(SteadyClock::now() - start, 4s);
    EXPECT_TRUE(programWorks(forever, environment(), slow)) << "a busy computer";
    EXPECT_FALSE(programWorks(forever, environment(), tools.home()));
    EXPECT_FALSE(programWorks(forever, environment(), ""));
}

TEST_F(HostProgramsTest, CommandShimsGetNoTextThatCmdWouldInterpret)
{
    auto const command = hostCommand(environment(), "/npm/codex.CMD", { "exec", "say hello" }).value();
    EXPECT_EQ(command.program, "cmd.exe");
    EXPECT_THAT(command.arguments, ElementsAre("/c", "/npm/codex.CMD", "exec", "say hello"));
    for (std::string const text : { "a & calc", "%PATH%", "a\"b", "a\nb", "a|b", "x > y", "^" }) {
        EXPECT_FALSE(hostCommand(environment(), "/npm/codex.CMD", { text })) << text;
        EXPECT_TRUE(hostCommand(environment(), "/npm/codex", { text })) << text;
    }
}

} // namespace
} // namespace zelvik::codingtools
