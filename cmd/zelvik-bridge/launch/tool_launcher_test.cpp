/*
 * Runs a ToolLauncher against a folder of fake programs and a recorded log, so that its search,
 * its command lines and its messages can be checked without the real tools. The fake wsl.exe hands
 * its last argument to the local shell, which makes a command meant for WSL really run here. Steps
 * within a test build on each other: the launcher remembers what it found, and fake programs stay
 * until they are replaced or removed.
 */
#include "launch/tool_launcher.h"

#include "api/internal_secret.h"
#include "base/text.h"
#include "launch/wsl.h"
#include "testing/fake_tools.h"
#include "testing/recorded_log.h"
#include "testing/script.h"

#include <gmock/gmock.h>

namespace zelvik::launch {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using Input = ToolLauncher::Input;

Context const forever = Context::background();

class ToolLauncherTest : public ::testing::Test {
protected:
    // A wsl.exe that runs the command line on this computer, where only the given program exists.
    void addWSL(std::string const& program)
    {
        // The loop leaves the last argument in "line", which is the shell command after "bash
        // -lc". A "command -v" for the given program, in the single quotes of posixQuote(), exits
        // with 0 and one for another program with 1. Other commands are run as they are.
        tools.add("wsl.exe",
            { .script = R"(for line; do :; done
case "$line" in *"command -v ')"
                    + program + R"('"*) exit 0;; *"command -v"*) exit 1;; esac
exec /bin/sh -c "$line")" });
    }

    testing::FakeTools tools;
    testing::RecordedLog log;
    // Made from the log and the environment of the tools, so it has to stay declared after both.
    ToolLauncher launcher { log, Environment(tools.environment()) };
};

TEST_F(ToolLauncherTest, FindsAToolInPathThenInInstallPlacesThenInsideWSL)
{
    EXPECT_EQ(launcher.resolveCLILaunch(forever, "codex"), cliLaunchMode());
    EXPECT_THAT(log.take(), IsEmpty()) << "a computer without WSL is no failure";
    addWSL("claude");
    // This WSL knows claude alone, so the probe for codex fails. That is the one failure in the
    // log below, since the next lookup succeeds.
    EXPECT_EQ(launcher.resolveCLILaunch(forever, "codex"), cliLaunchMode());
    addWSL("codex");
    EXPECT_EQ(launcher.resolveCLILaunch(forever, "codex"), (cliLaunchMode { .found = true, .viaWSL = true }))
        << "a tool that is missing is looked for again";
    EXPECT_THAT(log.take(), ElementsAre(HasSubstr("[code-agent] wsl probe \"which-codex\" failed: ")));

    // The codex inside WSL is remembered by now. Without the reset, the newly installed one would
    // not be looked for.
    launcher.resetCLILaunchCache();
    auto const installed = tools.home() / ".local/bin/codex";
    testing::addProgram(installed, "");
    EXPECT_EQ(launcher.resolveCLILaunch(forever, "codex"), (cliLaunchMode { .found = true, .hostPath = installed }));

    // A codex in the path would win a new search, so getting the installed one again shows that no
    // search took place.
    tools.add("codex");
    EXPECT_EQ(launcher.resolveCLILaunch(forever, "codex").hostPath, installed) << "found tools are remembered";
    ASSERT_TRUE(removeAll(installed));
    EXPECT_EQ(launcher.resolveCLILaunch(forever, "codex").hostPath, tools.path("codex")) << "unless they disappear";
    // The program in the path was tried once, by the search that followed the removal of the
    // installed one.
    EXPECT_THAT(tools.calls("codex"), ElementsAre("--version"));
}

TEST_F(ToolLauncherTest, SkipsAProgramThatDoesNotRun)
{
    // It prints a version but exits with 1: the exit status decides, not the output.
    testing::addProgram(tools.path("claude"), "echo 2.0.0; exit 1");
    EXPECT_FALSE(launcher.resolveCLILaunch(forever, "claude").found);

    auto const running = std::make_unique<Cancellation>(forever);
    running->cancel();
    tools.add("claude");
    // The cancelled search comes first, because a successful one would be remembered and hide the
    // effect.
    EXPECT_FALSE(launcher.resolveCLILaunch(running->context(), "claude").found);
    EXPECT_TRUE(launcher.resolveCLILaunch(forever, "claude").found) << "an interrupted search is not remembered";
}

TEST_F(ToolLauncherTest, TheDeveloperEnvironmentDecidesWhereToLook)
{
    tools.add("codex");
    addWSL("claude");
    auto const own = tools.path("my codex");
    // The space in the name shows that a configured path is used whole.
    tools.add("my codex");

    cliLaunchMode const inPath { .found = true, .hostPath = tools.path("codex") };
    // The cases share one launcher, so an override has to win over what earlier cases found. A
    // chosen target has no fallback: "host" does not find the claude inside WSL, and "wsl" does
    // not find the codex in the path. A configured path that does not exist, as with the added
    // "?", gives nothing either, although codex is in the path. The path "/opt/codex" is accepted
    // for WSL although the fake one knows claude alone. "WSL" in capitals is not taken for "wsl".
    struct {
        DevEnvironment environment;
        std::string cli;
        cliLaunchMode expected;
    } const cases[] = {
        { { .CodexPath = own }, "codex", inPath }, // a path without a target is not used
        { { .Target = "host" }, "codex", inPath },
        { { .Target = "host", .CodexPath = " " + own.native() }, "codex", { .found = true, .binOverride = own } },
        { { .Target = "host", .CodexPath = own.native() + "?" }, "codex", {} },
        { { .Target = "host" }, "claude", {} },
        { { .Target = "wsl", .Distro = "Debian" }, "claude", { .found = true, .viaWSL = true, .distro = "Debian" } },
        { { .Target = "wsl" }, "codex", {} },
        { { .Target = "wsl", .CodexPath = "/opt/codex" }, "codex",
            { .found = true, .viaWSL = true, .binOverride = "/opt/codex" } },
        { { .Target = "WSL" }, "claude", {} },
    };
    for (auto const& [environment, cli, expected] : cases) {
        launcher.setDevEnvOverride(environment);
        EXPECT_EQ(launcher.resolveCLILaunch(forever, cli), expected) << environment.Target << " " << cli;
    }
}

TEST_F(ToolLauncherTest, StartsAToolWhereItIsInstalled)
{
    // Prints each argument in brackets and then copies its input, so the output shows exactly what
    // arrived.
    tools.add("cursor-agent", { .script = R"(printf '[%s]' "$@"; cat)" });
    // The quotes, the dollar sign, the line break and the semicolon would all change or split the
    // argument if a shell interpreted them.
    std::vector<std::string> const arguments { "-p", "it's $HOME\n; \"x\"" };
    std::string const printed = "[-p][it's $HOME\n; \"x\"]";

    auto command = launcher.newCLICommandWithInput(forever, "cursor", arguments, Input::Piped).value();
    command.input = "input";
    EXPECT_EQ(run(forever, command).value().out, printed + "input");

    addWSL("cursor-agent");
    // The same input is set in both rounds, but with Input::None the tool must not see it: "cat"
    // then adds nothing to the printed arguments.
    for (auto const& [input, expected] : { std::pair(Input::Piped, printed + "input"), { Input::None, printed } }) {
        // The launch mode is given directly, so this does not depend on a search or on a
        // distribution named Debian.
        command
            = launcher.cliCommandArgv({ .found = true, .viaWSL = true, .distro = "Debian" }, input, "cursor", arguments)
                  .value();
        EXPECT_THAT(
            command.arguments, ElementsAre("-d", "Debian", "--", "bash", "-lc", HasSubstr("exec 'cursor-agent' ")));
        command.input = "input";
        EXPECT_EQ(run(forever, command).value().out, expected);
    }
}

TEST_F(ToolLauncherTest, ChildrenGetTheInternalSecretAlsoInsideWSL)
{
    auto const secret = "ZELVIK_INTERNAL_SECRET=" + api::internalLoopbackSecret();
    // An inherited WSLENV and an inherited A show what happens to names that are set twice.
    ToolLauncher const inherited(log, Environment({ "WSLENV=B/p", "A=0" }));
    EXPECT_THAT(inherited.cliChildEnv({ .found = true }, { "A=1" }), ElementsAre("WSLENV=B/p", "A=0", "A=1", secret));
    // WSLENV names the variables that cross into WSL, separated by colons. The inherited "B/p" is
    // kept, then A and the secret are added; "=x" has no name, so it is passed on but not listed.
    // The new list stands after the inherited one, as A=1 stands after A=0.
    EXPECT_THAT(inherited.cliChildEnv({ .found = true, .viaWSL = true }, { "A=1", "=x" }),
        ElementsAre("WSLENV=B/p", "A=0", "A=1", "=x", secret, "WSLENV=B/p:A:ZELVIK_INTERNAL_SECRET"));
}

TEST_F(ToolLauncherTest, ExplainsWhereAToolWasFoundOrNot)
{
    // There is no wsl.exe yet, so the probe fails with empty output, and the text says so.
    EXPECT_EQ(launcher.cliDiag(forever, "claude").text,
        "wsl context: wsl probe exited non-zero with no output (WSL not reachable)");
    // Unlike the one from addWSL(), this wsl.exe also runs "command -v" for real, so the diagnosis
    // sees the fake home and the fake path.
    tools.add("wsl.exe", { .script = R"(for line; do :; done; exec /bin/sh -c "$line")" });
    launcher.setDevEnvOverride({ .Target = "wsl" });
    auto const missing = launcher.cliDiag(forever, "claude");
    EXPECT_FALSE(missing.found);
    EXPECT_THAT(
        missing.text, HasSubstr("home=" + tools.home().native() + " distro=? MISSING (~/.local/bin/claude exists=no)"));

    // One program serves both targets, because this WSL searches the same folders as the host.
    tools.add("claude");
    EXPECT_EQ(launcher.cliDiag(forever, "claude").text, "found in WSL");
    launcher.setDevEnvOverride({ .Target = "host" });
    EXPECT_EQ(launcher.cliDiag(forever, "claude").text, "found at " + tools.path("claude").native());
    launcher.setDevEnvOverride({ .Target = "host", .ClaudePath = tools.path("claude") });
    EXPECT_EQ(launcher.cliDiag(forever, "claude").text, "found on PATH");
}

} // namespace
} // namespace zelvik::launch
