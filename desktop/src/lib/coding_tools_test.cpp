/*
 * Tests detection and registration against fake programs: shell scripts in a temporary home folder
 * that append their name and arguments to a common file and then act as the test wants. The
 * environment variables of the fixture point the search at that folder, and a test clock ages the
 * cache. A test installs its fakes, calls CodingTools and compares both the answer and the
 * recorded command lines. Reading the record also empties it, so each check covers the calls since
 * the one before.
 */
#include "lib/coding_tools.h"

#include "base/text.h"
#include "testing/environment_variable.h"
#include "testing/temporary_home.h"
#include "testing/test_clock.h"

#include <gmock/gmock.h>

namespace zelvik {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::StartsWith;

// PATH holds only the fake programs that a test installs. Each records its arguments.
class CodingToolsTest : public ::testing::Test {
protected:
    // `script` runs after the arguments have been recorded.
    void install(Path const& program, std::string const& script = "") const
    {
        ASSERT_TRUE(makeFolder((home_ / program).parent_path(), Access::Private));
        ASSERT_TRUE(replaceFile(home_ / program,
            "#!/bin/sh\n{ printf '%s' \"${0##*/}\"; printf ' [%s]' \"$@\"; echo; } >> \"$CALLS\"\n" + script,
            Access::Private));
        // Without the permission to execute, the script couldn't be started.
        std::filesystem::permissions(home_ / program, std::filesystem::perms::owner_all);
    }

    // Takes the record and deletes it. A missing file means that nothing ran and gives an empty
    // list.
    std::vector<std::string> calls() const
    {
        auto const recorded = readFile(home_ / "calls").value_or("");
        EXPECT_TRUE(removeAll(home_ / "calls"));
        auto lines = text::split(recorded, '\n');
        // The text ends in a line break, so the last piece of the split is empty and not a call.
        lines.pop_back();
        return { lines.begin(), lines.end() };
    }

    std::string claude(bool force_refresh = false)
    {
        return json::encode(tools_.claude_detect(context_, force_refresh));
    }
    // Bypasses the cache, unlike claude(), which does so on request.
    std::string codex() { return json::encode(tools_.codex_detect(context_, true)); }

    Context const context_ = Context::background();
    // Declared before the variables, whose values are built from its path.
    testing::TemporaryHome home_;
    testing::EnvironmentVariable const path_ { "PATH", home_ / "bin" };
    testing::EnvironmentVariable const home_variable_ { "HOME", home_.path() };
    testing::EnvironmentVariable const calls_ { "CALLS", home_ / "calls" };
    testing::EnvironmentVariable const app_data_ { "APPDATA", home_ / "roaming" };
    testing::EnvironmentVariable const local_app_data_ { "LOCALAPPDATA", home_ / "local" };
    // Declared before tools_, which keeps a reference to it.
    testing::TestClock clock_;
    CodingTools tools_ { clock_ };
};

constexpr auto not_found = R"({"claude_on_path":false,"wsl_available":false,"wsl_claude_on_path":false})";

// Programs come and go while the clock stands at chosen times, so an answer that no longer fits
// the folder must have come from the cache.
TEST_F(CodingToolsTest, CachesADetectionFor30Seconds)
{
    EXPECT_EQ(claude(), not_found);
    install("bin/claude");
    // One millisecond short of the limit: the new program isn't noticed, and nothing is run.
    clock_.advance(29999ms);
    EXPECT_EQ(claude(), not_found);
    EXPECT_THAT(calls(), IsEmpty());
    clock_.advance(1ms);
    EXPECT_EQ(claude(), R"({"claude_on_path":true,"wsl_available":false,"wsl_claude_on_path":false})");
    // No fake wsl.exe is installed, so the search for it leaves no record.
    EXPECT_THAT(calls(), ElementsAre("claude [--version]"));

    ASSERT_TRUE(removeAll(home_ / "bin/claude"));
    // The program is gone, but the entry is still fresh; the forced call on the next line sees the
    // change.
    EXPECT_NE(claude(), not_found);
    EXPECT_EQ(claude(true), not_found);
    EXPECT_EQ(codex(), R"({"codex_on_path":false,"wsl_available":false,"wsl_codex_on_path":false})");
}

TEST_F(CodingToolsTest, DetectsToolsInWsl)
{
    // The first test lets "--list" succeed. For "-- claude --version" the second argument is
    // claude, so both tests fail; for codex the second one succeeds.
    install("bin/wsl.exe", "[ \"$1\" = --list ] || [ \"$2\" = codex ]");
    EXPECT_EQ(claude(), R"({"claude_on_path":false,"wsl_available":true,"wsl_claude_on_path":false})");
    EXPECT_EQ(codex(), R"({"codex_on_path":false,"wsl_available":true,"wsl_codex_on_path":true})");
    EXPECT_THAT(calls(),
        ElementsAre("wsl.exe [--list] [--quiet]", "wsl.exe [--] [claude] [--version]", "wsl.exe [--list] [--quiet]",
            "wsl.exe [--] [codex] [--version]"));

    // If the listing fails, the tool isn't asked for at all, hence a single call in the record.
    install("bin/wsl.exe", "exit 1");
    EXPECT_EQ(claude(true), not_found);
    EXPECT_THAT(calls(), ElementsAre("wsl.exe [--list] [--quiet]"));
}

// The claude in PATH fails its "--version" and is passed over for the claude.cmd below APPDATA,
// which is run by way of cmd.exe.
TEST_F(CodingToolsTest, RunsScriptsThroughCmdExe)
{
    install("bin/claude", "exit 1"); // broken
    // The arguments are "/c", the script and then those for the tool, so the third is "--version"
    // or "mcp". This fake doesn't run the script it is given; claude.cmd just has to be there.
    install("bin/cmd.exe", "[ \"$3\" = --version ] || echo added");
    install("roaming/npm/claude.cmd");
    auto const script = (home_ / "roaming/npm/claude.cmd").native();
    EXPECT_EQ(tools_.claude_wire_up(context_, "host", "C:\\Program Files\\zelvik-bridge.exe"), "added");
    EXPECT_THAT(calls(),
        ElementsAre("claude [--version]", "cmd.exe [/c] [" + script + "] [--version]",
            "cmd.exe [/c] [" + script + "] [mcp] [remove] [--scope] [user] [zelvik]",
            "cmd.exe [/c] [" + script
                + "] [mcp] [add] [--scope] [user] [zelvik] [--] "
                  "[C:\\Program Files\\zelvik-bridge.exe] [--mode] [stdio]"));

    // The path must not be able to inject a command.
    EXPECT_THAT(tools_.claude_wire_up(context_, "host", "C:\\a&calc").error().text(),
        StartsWith("Zelvik could not start Claude: "));
}

// HOME leads to the programs here, as the folder in PATH has none. "echo $0" prints the path a
// script was started by, which shows in the result of the registration which file was used.
TEST_F(CodingToolsTest, ConnectsToolsThatAreNotInThePath)
{
    for (std::string const tool : { "claude", "codex" })
        install(".local/bin/" + tool, "echo $0"); // where Zelvik installs them
    EXPECT_EQ(claude(), R"({"claude_on_path":true,"wsl_available":false,"wsl_claude_on_path":false})");
    EXPECT_EQ(codex(), R"({"codex_on_path":true,"wsl_available":false,"wsl_codex_on_path":false})");
    EXPECT_EQ(tools_.claude_wire_up(context_, "host", "/opt/zelvik-bridge"), home_ / ".local/bin/claude");
    EXPECT_EQ(tools_.codex_wire_up(context_, "host", "/opt/zelvik-bridge"), home_ / ".local/bin/codex");
}

TEST_F(CodingToolsTest, RegistersTheBridge)
{
    // The second argument is the subcommand. The removal fails, yet the add must follow. Its two
    // outputs join to " added\n to config \n", of which trimming takes the outer blanks but not
    // the inner ones.
    install("bin/codex", "case $2 in remove) exit 1;; add) echo ' added'; echo ' to config ' >&2;; esac");
    EXPECT_EQ(tools_.codex_wire_up(context_, "host", "/opt/my zelvik/zelvik-bridge"), "added\n to config");
    EXPECT_THAT(calls(),
        ElementsAre("codex [--version]", "codex [mcp] [remove] [zelvik]",
            "codex [mcp] [add] [zelvik] [--] [/opt/my zelvik/zelvik-bridge] [--mode] [stdio]"));

    // A silent success gives an empty text and not an error. No "--version" comes first, since the
    // tool isn't searched for in WSL.
    install("bin/wsl.exe");
    EXPECT_EQ(tools_.codex_wire_up(context_, "wsl", "D:\\Apps\\zelvik-bridge.exe"), "");
    EXPECT_THAT(calls(),
        ElementsAre("wsl.exe [--] [codex] [mcp] [remove] [zelvik]",
            "wsl.exe [--] [codex] [mcp] [add] [zelvik] [--] [/mnt/d/Apps/zelvik-bridge.exe] [--mode] [stdio]"));
}

// The scope must stand in the removal as well as in the add, and before the server's name in both.
TEST_F(CodingToolsTest, RegistersWithClaudeInTheUserScope)
{
    install("bin/claude");
    EXPECT_EQ(tools_.claude_wire_up(context_, "host", "/opt/zelvik-bridge"), "");
    EXPECT_THAT(calls(),
        ElementsAre("claude [--version]", "claude [mcp] [remove] [--scope] [user] [zelvik]",
            "claude [mcp] [add] [--scope] [user] [zelvik] [--] [/opt/zelvik-bridge] [--mode] [stdio]"));

    install("bin/wsl.exe");
    EXPECT_EQ(tools_.claude_wire_up(context_, "wsl", "D:\\bridge.exe"), "");
    EXPECT_THAT(calls(),
        ElementsAre("wsl.exe [--] [claude] [mcp] [remove] [--scope] [user] [zelvik]",
            "wsl.exe [--] [claude] [mcp] [add] [--scope] [user] [zelvik] [--] [/mnt/d/bridge.exe] [--mode] [stdio]"));
}

TEST_F(CodingToolsTest, KnowsWhetherThisBridgeIsRegistered)
{
    // In turn: no such server, this bridge, a bridge at another path, and this bridge when the
    // tool can't connect to it. In the last case the path matches, so the status alone makes the
    // answer false.
    std::pair<std::string, bool> const cases[] = {
        { "echo \"No MCP server named 'zelvik' found.\" >&2; exit 1", false },
        { "echo '  command: /opt/zelvik-bridge'", true },
        { "echo '  command: /earlier/zelvik-bridge'", false },
        { "echo '  Status: Failed to connect'; echo '  Command: /opt/zelvik-bridge'", false },
    };
    for (auto const& [script, registered] : cases) {
        // Ends the search's "--version" call with success before the script of the case, which
        // would otherwise make the first case look like a missing program.
        install("bin/codex", "[ \"$1\" = --version ] && exit\n" + script);
        EXPECT_EQ(tools_.codex_is_wired_up(context_, "host", "/opt/zelvik-bridge"), registered) << script;
        EXPECT_THAT(calls(), ElementsAre("codex [--version]", "codex [mcp] [get] [zelvik]"));
    }
}

// The first group fails before a tool has run, the second in the tool itself.
TEST_F(CodingToolsTest, ReportsRegistrationErrors)
{
    struct Case {
        std::string target;
        std::string path;
        std::string error;
    };
    std::string const not_wsl = "path must start with a drive letter and backslash (e.g. C:\\): ";
    // The first case is wrong in both target and path and reports the path. "Host" shows that
    // targets are case-sensitive. With no fake wsl.exe the removal fails too, but the error comes
    // from the add.
    for (auto const& [target, path, error] : std::initializer_list<Case> {
             { "foo", " \t", "bridge_path is empty" },
             { "Host", "/a", "unknown target: Host" },
             { "wsl", "C:/x", not_wsl + "C:/x" },
             { "wsl", "\\\\server\\x", not_wsl + "\\\\server\\x" },
             { "wsl", "C:\\x", "failed to spawn wsl.exe: start wsl.exe: no such program in PATH" },
             { "host", "/a",
                 "Zelvik could not find the Claude command. Install or update Claude Code, then choose Check again." },
         })
        EXPECT_EQ(tools_.claude_wire_up(context_, target, path).error().text(), error);
    EXPECT_THAT(calls(), IsEmpty());

    for (auto const& [script, error] :
        std::initializer_list<std::pair<std::string, std::string>> { { "echo out; echo err >&2; exit 1", "err" },
            { "echo out; exit 1", "out" }, { "exit 3", "claude mcp add failed (exit code Some(3))" } }) {
        // The search and the removal have no "add" as second argument and succeed, so the failure
        // of each case belongs to the add. Standard error wins over standard output, and the exit
        // code is named if both are empty.
        install("bin/claude", "[ \"$2\" = add ] || exit 0\n" + script);
        EXPECT_EQ(tools_.claude_wire_up(context_, "host", "/a").error().text(), error);
    }
}

} // namespace
} // namespace zelvik
