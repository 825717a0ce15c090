/*
 * Checks how the folder of bundled tools gets onto the search path, and the helpers that convert
 * paths for WSL, probe it and list its distributions. configureBundledTools() reads and changes
 * the real environment of this process, so its tests set real variables. The WSL functions take an
 * Environment object and get one made for the test.
 */
#include "launch/tools_path.h"
#include "launch/wsl.h"

#include "testing/environment_variable.h"
#include "testing/fake_tools.h"
#include "testing/recorded_log.h"
#include "testing/script.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>

namespace zelvik::launch {
namespace {

using testing::addProgram;
using ::testing::ElementsAre;
using testing::EnvironmentVariable;
using testing::TemporaryHome;

TEST(BundledTools, ComeFirstOnThePath)
{
    TemporaryHome const home;
    addProgram(home / "tools/rg", "");
    std::string const tools = home / "tools";
    EnvironmentVariable const path("PATH", "/usr/bin");
    {
        // The blanks around the folder must not end up in PATH.
        EnvironmentVariable const folder("ZELVIK_TOOLS_DIR", " " + tools + " ");
        EXPECT_TRUE(configureBundledTools());
        EXPECT_EQ(environment("PATH"), tools + ":/usr/bin");
        // With an empty PATH the result is the folder alone, without a trailing colon.
        ASSERT_TRUE(setEnvironment("PATH", ""));
        EXPECT_TRUE(configureBundledTools());
        EXPECT_EQ(environment("PATH"), tools);
    }
    // A blank variable counts as unset: the call succeeds and PATH stays as the last step left it.
    EnvironmentVariable const blank("ZELVIK_TOOLS_DIR", "  ");
    EXPECT_TRUE(configureBundledTools());
    EXPECT_EQ(environment("PATH"), tools);
}

TEST(BundledTools, PathIsUnchangedWithoutRipgrep)
{
    TemporaryHome const home;
    // A folder named "rg" is no program. The loop tries this case and a tools folder that does not
    // exist.
    ASSERT_TRUE(makeFolder(home / "rg", Access::Private));
    EnvironmentVariable const path("PATH", "/usr/bin");
    for (std::string const folder : { home.path(), home / "nowhere" }) {
        EnvironmentVariable const tools("ZELVIK_TOOLS_DIR", folder);
        EXPECT_EQ(configureBundledTools().error().text(), "bundled ripgrep is missing from " + folder);
        EXPECT_EQ(wslToolsShellPrefix(Environment({ "ZELVIK_WSL_TOOLS_DIR=" + folder })), "");
    }
    EXPECT_EQ(environment("PATH"), "/usr/bin");
}

TEST(Wsl, ShellPrefixAddsTheQuotedToolsFolder)
{
    TemporaryHome const home;
    // An apostrophe can't stand inside single quotes, so the expected text closes them, adds an
    // escaped apostrophe and opens them again.
    addProgram(home / "it's here/rg", "");
    Environment const environment({ fmt::format("ZELVIK_WSL_TOOLS_DIR={}/it's here", home.path().native()) });
    EXPECT_EQ(wslToolsShellPrefix(environment), "export PATH='" + home.path().native() + R"(/it'\''s here':"$PATH"; )");
}

TEST(Wsl, ConvertsDrivePaths)
{
    EXPECT_EQ(wslPath(R"(C:\Program Files\Tools\wsl)"), "/mnt/c/Program Files/Tools/wsl");
    EXPECT_EQ(wslPath("D:/p"), "/mnt/d/p");
    // These are too short, have no slash after the colon, or have no letter before it.
    for (auto const* other : { "C:", "", "/usr/lib", R"(\\server\share)", "a:b", "1:/a", "/:/a" })
        EXPECT_EQ(wslPath(other), other);
}

TEST(Wsl, AFailedProbeLogsTheStartOfItsOutputUnlessThatIsSecret)
{
    testing::FakeTools tools;
    Environment const environment(tools.environment());
    testing::RecordedLog log;
    // Longer than the 300 characters that are logged, so the log line has to end in dots while the
    // result still holds all 400.
    std::string const output(400, 'x');
    tools.add("wsl.exe", { .script = "echo " + output + " >&2; exit 3" });
    auto const probe = [&](ProbeOutput kind) {
        EXPECT_EQ(wslProbe(Context::background(), environment, log, "a b", { "x" }, kind).output, output);
        return log.take().at(0);
    };
    EXPECT_TRUE(probe(ProbeOutput::Logged)
                    .ends_with(" [code-agent] wsl probe \"a b\" failed: exit status 3 | output: \""
                        + output.substr(0, 300) + "...\"\n"));
    // The failure and its status are still logged, just without the output.
    EXPECT_TRUE(probe(ProbeOutput::Secret).ends_with(" failed: exit status 3\n"));
}

TEST(Wsl, DistributionsAreListed)
{
    TemporaryHome const home;
    Environment const environment({ "PATH=" + home.path().native() });
    EXPECT_THAT(wslDistros(Context::background(), environment), ElementsAre()) << "no WSL here";
    // The real wsl.exe writes UTF-16.
    addProgram(home / "wsl.exe",
        R"([ "$*" = "--list --quiet" ] && printf 'D\0e\0b\0i\0a\0n\0\r\0\n\0\r\0\n\0u\0 \0002\0\r\0\n\0')");
    // Without the zero bytes, the output is "Debian", an empty line and "u 2", each ended by a
    // carriage return and a line feed. The empty line is no name, and the space inside "u 2"
    // stays.
    EXPECT_THAT(wslDistros(Context::background(), environment), ElementsAre("Debian", "u 2"));
}

} // namespace
} // namespace zelvik::launch
