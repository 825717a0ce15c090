#include "launch/external_terminal.h"
#include "launch/managed_setup.h"
#include "launch/pseudo_console.h"
#include "launch/sign_in.h"
#include "launch/terminal_session.h"

#include "api/internal_secret.h"
#include "testing/error_text.h"
#include "testing/fake_tools.h"
#include "testing/recorded_log.h"

#include <array>
#include <gmock/gmock.h>

namespace zelvik::launch {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using testing::errorText;
using ::testing::HasSubstr;

// ---- Windows

class ExternalTerminal : public ::testing::Test {
protected:
    // Adds a program that records its working directory, then each argument.
    void add(std::string const& program)
    {
        auto const file = (tools.home() / "started").native();
        tools.add(program,
            { .script
                = fmt::format("printf '%s\\n' {} \"$PWD\" \"$@\" >{}.new; mv {}.new {}", program, file, file, file) });
    }

    // What was started last. It runs on after the call, so wait for it.
    std::string started() const
    {
        auto const file = tools.home() / "started";
        for (auto const limit = SteadyClock::now() + 60s; !isFile(file) && SteadyClock::now() < limit;)
            (void)Context::background().sleep(1ms);
        auto const text = readFile(file).value_or("nothing");
        EXPECT_TRUE(removeAll(file));
        return text;
    }

    testing::FakeTools tools;
    testing::RecordedLog log;
    ToolLauncher launcher { log, Environment(tools.environment()) };
};

TEST_F(ExternalTerminal, RunsTheSignInCommandInTheFirstTerminalThatStarts)
{
    cliLaunchMode const mode { .found = true, .hostPath = "/bin/codex" };
    auto const open
        = [&](std::string_view folder) { return errorText(openExternalTerminal(launcher, mode, "codex", folder)); };
    auto const here = std::filesystem::current_path().native();
    auto const home = tools.home().native();

    EXPECT_THAT(open(""), HasSubstr("x-terminal-emulator"));
    add("x-terminal-emulator");
    EXPECT_EQ(open(home), "");
    EXPECT_EQ(started(),
        fmt::format("x-terminal-emulator\n{}\n-e\n/bin/sh\n-c\n{}\n", home, posixLoginCommand(mode, "codex")));
    add("powershell.exe");
    EXPECT_EQ(open(""), "");
    EXPECT_EQ(started(), fmt::format("powershell.exe\n{}\n-NoExit\n-Command\n& '/bin/codex' 'login'\n", here));
    add("wt.exe");
    EXPECT_EQ(open(R"(C:\work)"), "");
    EXPECT_EQ(started(),
        fmt::format("wt.exe\n{}\n-d\nC:\\work\npowershell.exe\n-NoExit\n-Command\n& '/bin/codex' 'login'\n", here));
}

TEST_F(ExternalTerminal, SignsInInsideWSL)
{
    cliLaunchMode const mode { .found = true, .viaWSL = true, .distro = "Debian" };
    managedExecutable const tool { .CLI = "cursor", .Mode = mode };
    auto const signIn = [&](std::string_view folder) {
        return errorText(openManagedProviderLogin(launcher, { "login" }, { { "HOME", R"(C:\h)" } }, folder, tool));
    };
    EXPECT_EQ(errorText(openExternalTerminal(launcher, mode, "cursor", "")),
        "could not open a terminal (need Windows Terminal or wsl.exe)");
    EXPECT_EQ(signIn(""), "could not open a terminal for provider sign-in");

    add("wsl.exe");
    EXPECT_EQ(signIn(" /src "), "");
    EXPECT_THAT(started(),
        HasSubstr("\n-d\nDebian\n--cd\n/src\n--\nbash\n-lc\nenv 'HOME=/mnt/c/h' 'cursor-agent' 'login'; status=$?; "));
    EXPECT_EQ(signIn(R"(C:\src)"), "");
    EXPECT_THAT(started(), HasSubstr("\n-d\nDebian\n--\nbash\n"));
}

TEST_F(ExternalTerminal, TheSignInOfAProviderUsesItsPrivateFolders)
{
    tools.add("cursor-agent", { .script = "echo \"$HOME $1\" >\"$TMPDIR/signed in\"" });
    auto const data = tools.home() / "it's data";
    auto const setup = managedCLISetup(Context::background(), launcher, data, "cursor").value();
    // A terminal that runs its command.
    tools.add("x-terminal-emulator", { .script = "shift; \"$@\" </dev/null; echo >\"$TMPDIR/started\"" });
    ASSERT_TRUE(openManagedProviderLogin(launcher, setup.signInArgs, setup.environment, "", setup.executable));
    started();
    EXPECT_EQ(readFile(tools.home() / "signed in").value_or(""),
        (data / "ai-runtime/providers/cursor/home login\n").native());

    add("powershell.exe");
    ASSERT_TRUE(openManagedProviderLogin(launcher, setup.signInArgs, setup.environment, "", setup.executable));
    EXPECT_THAT(started(),
        HasSubstr("$env:HOME='" + tools.home().native() + "/it''s data/ai-runtime/providers/cursor/home'; $env:XDG_"));
}

TEST(ExternalTerminalEnvironment, HasNoWSLSettings)
{
    EXPECT_THAT(wslCleanEnv(Environment({ "WSLENV=A", "WSL_DISTRO_NAME=x", "WSLENVY=1", "A=WSL_" })),
        ElementsAre("WSLENVY=1", "A=WSL_", "TERM=xterm-256color"));
    EXPECT_THAT(wslCleanEnv(Environment({ "TERM=dumb" })), ElementsAre("TERM=dumb"));
}

// ---- In the pages

class TerminalSession : public ExternalTerminal {
protected:
    static std::string readUntil(ptySession& session, std::string_view text)
    {
        std::string output;
        std::array<char, 4096> buffer;
        while (output.find(text) == std::string::npos) {
            auto const count = session.Read(buffer.data(), buffer.size());
            if (!count) {
                ADD_FAILURE() << "the terminal ended after: " << output;
                break;
            }
            output.append(buffer.data(), *count);
        }
        return output;
    }

    Cancellation open { Context::background().withTimeout(20s) };
};

TEST_F(TerminalSession, RunsTheUsersShellWithTheInternalSecret)
{
    auto entries = tools.environment();
    entries.push_back("SHELL=" + tools.path("shell").native());
    tools.add("shell", { .script = "echo \"my shell in $PWD, $TERM\"; exec /bin/sh" });
    ToolLauncher const own(log, Environment(entries));
    auto const session = startTerminalPTY(open.context(), own, tools.home().native(), {}).value();
    readUntil(*session, "my shell in " + tools.home().native() + ", xterm-256color");
    ASSERT_TRUE(session->Resize({ .columns = 77, .rows = 33 }));
    ASSERT_TRUE(session->Write("stty size; echo \"<$ZELVIK_INTERNAL_SECRET>\"\n"));
    EXPECT_THAT(readUntil(*session, "<" + api::internalLoopbackSecret() + ">"), HasSubstr("33 77"));

    session->Close();
    session->Close();
    char buffer[16];
    while (session->Read(buffer, sizeof buffer)) { }
    EXPECT_FALSE(session->Write("x"));
}

TEST_F(TerminalSession, EndsWithItsContext)
{
    auto const session = startTerminalPTY(open.context(), launcher, "", {}).value();
    ASSERT_TRUE(session->Write("echo $((40 + 2)).\n"));
    readUntil(*session, "42.");
    open.cancel();
    char buffer[16];
    EXPECT_TRUE(session->Read(buffer, sizeof buffer).error().is(Cause::Cancelled));
}

TEST_F(TerminalSession, OpensALoginShellInsideWSL)
{
    tools.add("wsl.exe", { .script = R"(printf '<%s>' "$@"; exec /bin/cat)" });
    auto const session = startTerminalPTY(open.context(), launcher, "", { .found = true, .viaWSL = true }).value();
    EXPECT_EQ(readUntil(*session, "null>"),
        "<--><bash><-lc><exec script -qfc \"stty rows 30 cols 120 2>/dev/null; exec $SHELL -il\" /dev/null>");
    EXPECT_TRUE(session->Resize({}));
    ASSERT_TRUE(session->Write("\x03\r."));
    EXPECT_EQ(readUntil(*session, "."), "\x03\r.") << "no second terminal interprets the keys";
}

// ---- Output

TEST(PseudoConsole, DeliversPlainLines)
{
    std::vector<std::string> lines;
    auto const runScript = [&](Context const& context, std::string script) {
        return errorText(
            spawnInPseudoConsole(context, { .program = "/bin/sh", .arguments = { "-c", std::move(script) } },
                [&](std::string_view line) { lines.emplace_back(line); }));
    };
    auto const context = Context::background().withTimeout(20s);
    EXPECT_EQ(runScript(context,
                  R"(printf '\033[1;31mred\033[0m\n\033[2J\r\n\033]0;title\007a\033(Bb\n\n'; )"
                  R"(head -c 1100000 /dev/zero | tr '\0' x; printf '\nlast'; [ -t 1 ] && exit 2)"),
        "/bin/sh exited with status 2");
    EXPECT_THAT(lines, ElementsAre("red\n", "ab\n", "last\n")) << "a line over 1 MiB is left out";

    Cancellation stop(context);
    EXPECT_EQ(errorText(spawnInPseudoConsole(stop.context(),
                  { .program = "/bin/sh", .arguments = { "-c", "echo ready; exec sleep 1000" } },
                  [&](std::string_view) { stop.cancel(); })),
        "context canceled");
}

} // namespace
} // namespace zelvik::launch
