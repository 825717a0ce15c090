#include "platform/pseudo_terminal.h"

#include "platform/program.h"
#include "testing/temporary_home.h"

#include <array>
#include <csignal>
#include <gmock/gmock.h>

namespace zelvik {
namespace {

using namespace std::chrono_literals;

Context soon()
{
    return Context::background().withTimeout(60s);
}

Command script(std::string text)
{
    return { .program = "/bin/sh", .arguments = { "-c", std::move(text) } };
}

// Reads until the text appears. Without a text: until the terminal is closed.
std::string readUntil(PseudoTerminal& terminal, std::string_view text = {})
{
    std::string output;
    std::array<char, 4096> buffer;
    while (text.empty() || output.find(text) == std::string::npos) {
        auto const count = terminal.read(buffer.data(), buffer.size(), soon());
        if (!count) {
            EXPECT_TRUE(count.error().is(Cause::Closed)) << count.error().text();
            break;
        }
        output.append(buffer.data(), *count);
    }
    return output;
}

bool isRunning(int processId)
{
    return ::kill(processId, 0) == 0 && !argumentsOf(processId).empty();
}

// A killed process takes a moment to disappear.
bool hasEnded(int processId)
{
    for (auto const limit = SteadyClock::now() + 60s; isRunning(processId) && SteadyClock::now() < limit;)
        (void)Context::background().sleep(1ms);
    return !isRunning(processId);
}

TEST(PseudoTerminal, RunsAProgramOnAControllingTerminalThatCanBeResized)
{
    auto const terminal = PseudoTerminal::start(
        script("trap 'stty size; exit 3' WINCH; stty size </dev/tty; echo ready; while read line; do :; done"),
        { .columns = 100, .rows = 20 })
                              .value();
    EXPECT_TRUE(readUntil(*terminal, "ready").starts_with("20 100\r\n"));
    ASSERT_TRUE(terminal->resize({ .columns = 90, .rows = 10 }));
    ASSERT_TRUE(terminal->write("go\n", soon()));
    EXPECT_THAT(readUntil(*terminal), ::testing::HasSubstr("10 90"));
    EXPECT_EQ(terminal->wait(soon()).value().status, 3);
    EXPECT_TRUE(terminal->write("x", soon()).error().is(Cause::Closed));
}

TEST(PseudoTerminal, RawModePassesBytesOnUnchanged)
{
    auto const terminal
        = PseudoTerminal::start(script("echo ready; head -c 4 | od -An -c; exit"), {}, PseudoTerminal::Mode::Raw)
              .value();
    EXPECT_EQ(readUntil(*terminal, "\n"), "ready\n");
    ASSERT_TRUE(terminal->write("a\x03\r\x04", soon()));
    EXPECT_EQ(readUntil(*terminal), "   a 003  \\r 004\n");
}

TEST(PseudoTerminal, EndsEverythingThatWasStartedInIt)
{
    // Background jobs of an interactive shell have process groups of their own.
    auto const start = [] {
        auto terminal = PseudoTerminal::start(script("set -m; sleep 1000 & echo \"job $!.\"; wait"), {}).value();
        auto const output = readUntil(*terminal, ".");
        int const job = std::atoi(output.substr(output.find("job") + 4).c_str());
        EXPECT_EQ(::kill(job, 0), 0) << output;
        return std::pair(std::move(terminal), job);
    };
    auto [closed, job] = start();
    closed.reset();
    EXPECT_TRUE(hasEnded(job));

    auto [killed, otherJob] = start();
    killed->kill();
    readUntil(*killed);
    EXPECT_TRUE(hasEnded(otherJob)) << "a job must not write to a terminal whose shell has ended";
    EXPECT_EQ(killed->wait(soon()).value().signal, SIGKILL);
}

TEST(PseudoTerminal, TheOutputEndsWithTheProgramAlthoughAnEscapedProcessKeepsTheTerminalOpen)
{
    testing::TemporaryHome const home;
    auto const terminal = PseudoTerminal::start(
        script("setsid sh -c 'echo $$ >" + (home / "id").native() + "; exec sleep 1000' & while ! [ -s "
            + (home / "id").native() + " ]; do sleep 0.01; done; echo last"),
        {})
                              .value();
    EXPECT_THAT(readUntil(*terminal), ::testing::HasSubstr("last"));
    EXPECT_TRUE(killProcessTree(std::stoi(readFile(home / "id").value())));
}

TEST(PseudoTerminal, ReportsAProgramThatDoesNotStart)
{
    EXPECT_TRUE(PseudoTerminal::start({ .program = "/no/such/program" }, {}).error().is(Cause::NotFound));
}

} // namespace
} // namespace zelvik
