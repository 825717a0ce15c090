/*
 * Runs the supervisor against real processes: the tests install a shell script as the bridge
 * program, start supervision and observe the log, the page events and the process list. Restart
 * delays mostly run on a test clock, so waitForSleeper() both synchronises with the supervision
 * task and returns the delay it chose; advancing the clock by that delay triggers the next start.
 * Scripts that run on print "ready", and a test waits for that event before it acts on the
 * process. The fixture's destructor ends supervision and checks that no process is left.
 */
#include "lib/bridge/bridge_supervisor.h"

#include "common/test_window.h"
#include "lib/bridge/test_bridge.h"
#include "testing/recorded_log.h"
#include "testing/temporary_home.h"
#include "testing/test_clock.h"

#include <fstream>
#include <gmock/gmock.h>

namespace zelvik {
namespace {

using namespace std::chrono_literals;
using ::testing::AllOf;
using ::testing::Contains;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::SizeIs;
using ::testing::StartsWith;

// Uses a shell script as the bridge. Its processes are identified by the temporary folder in their environment.
class BridgeSupervisorTest : public ::testing::Test {
protected:
    // The order matters: shut_down() lets the supervision task end, join() waits for it, and only
    // then can no restart add a process behind the back of all_ended().
    ~BridgeSupervisorTest() override
    {
        supervisor_.shut_down();
        EXPECT_THAT(tasks_.join(60s), IsEmpty());
        EXPECT_TRUE(all_ended());
    }

    void install(std::string const& script) const
    {
        Path const program = paths_.bridge_program().value();
        ASSERT_TRUE(makeFolder(program.parent_path(), Access::Private));
        // The file is written without relying on its mode; owner_all then includes the execute
        // permission that starting the script requires.
        ASSERT_TRUE(replaceFile(program, "#!/bin/sh\n" + script, Access::Private));
        std::filesystem::permissions(program, std::filesystem::perms::owner_all);
    }

    // Children inherit LLAMA_DIR, so this counts descendants of the script too, even those that
    // have left its session. The folder is specific to one fixture, so bridges of other tests
    // don't count.
    int running() const
    {
        auto const is_ours = [&](ProcessInfo const& process) {
            return environmentOf(process.id, "LLAMA_DIR") == home_ / "program/llama";
        };
        return static_cast<int>(std::ranges::count_if(ownProcesses(), is_ours));
    }

    // Killed processes need a moment to exit.
    bool all_ended() const
    {
        // Measures real time, because clock_ stands still unless a test advances it.
        for (auto const deadline = SteadyClock::now() + 60s; running() > 0; std::this_thread::sleep_for(1ms)) {
            if (SteadyClock::now() > deadline)
                return false;
        }
        return true;
    }

    // Opening a named pipe for writing blocks until the script opens it for reading. Call this
    // only after "ready", when the pipe exists; before that, the stream would create a regular
    // file in its place.
    void end_bridge() const { std::ofstream(home_ / "program/zelvik-bridge.end") << "\n"; }

    // Advances the clock by `step` every millisecond until the returned thread is destroyed.
    std::jthread auto_advance_clock(Duration step)
    {
        return std::jthread([this, step](std::stop_token const& stop) {
            for (; !stop.stop_requested(); std::this_thread::sleep_for(1ms))
                clock_.advance(step);
        });
    }

    // The supervisor keeps references to the window, tasks, log and clock, so it is declared last
    // and destroyed first.
    testing::TemporaryHome home_;
    BridgePaths const paths_ { home_ / "program", home_ / "data", home_ / "config.json" };
    testing::TestWindow window_;
    testing::RecordedLog log_;
    testing::TestClock clock_;
    Cancellation shell_ { Context::background() };
    Tasks tasks_ { shell_.context(), log_ };
    BridgeSupervisor supervisor_ { paths_, window_, tasks_, log_, clock_ };
};

// Runs until end_bridge().
constexpr auto long_running_script
    = R"([ -p "$0.end" ] || mkfifo "$0.end"; echo ready; read -r end < "$0.end"; exit 0)";

TEST_F(BridgeSupervisorTest, ForwardsTheBridgesOutput)
{
    // Four lines of output: trailing blanks, an invalid byte before CR LF, a single blank, and a
    // last line without a newline. The log drops trailing whitespace while the pages receive it,
    // except for the line ending; the invalid byte becomes U+FFFD in both.
    install(R"(echo "$@"; env | grep -E '_(DIR|TOOLS)' | sort; printf ' in \t\n\377\r\n \nend'; exit 3)");
    supervisor_.start_bridge_sidecar();
    // The task sleeps only after it has reported the exit, so the log and the events are complete
    // from here on.
    EXPECT_EQ(clock_.waitForSleeper(), 1000ms);

    auto const folder = home_.path().native();
    auto log = log_.take();
    EXPECT_THAT(log, Contains("[bridge] --mode daemon --port 0"));
    for (auto const& variable :
        { "LLAMA_DIR=" + folder + "/program/llama", "ZELVIK_CLAUDE_CLI_CACHE_DIR=" + folder + "/data/claude-cli",
            "ZELVIK_TOOLS_DIR=" + folder + "/program/tools/host/x86_64-pc-windows-msvc" })
        EXPECT_THAT(log, Contains("[bridge] " + variable));
    // The grep also matches variables inherited from the environment of the test, so the number of
    // lines varies and only the last five are compared. Erasing up to end() - 5 needs at least
    // that many.
    ASSERT_GT(log.size(), 5);
    log.erase(log.begin(), log.end() - 5);
    EXPECT_THAT(log,
        ElementsAre("[bridge]  in", "[bridge] \uFFFD", "[bridge] ", "[bridge] end",
            "[bridge] terminated code=Some(3); restarting in 1000ms"));
    auto events = window_.take();
    events.erase(events.begin(), events.end() - 5);
    EXPECT_THAT(events,
        ElementsAre("bridge-log \" in \\t\"", "bridge-log \"\uFFFD\"", "bridge-log \" \"", "bridge-log \"end\"",
            "bridge-terminated 3"));
}

TEST_F(BridgeSupervisorTest, BacksOffAfterShortRuns)
{
    // A process killed by a signal has no exit code, hence "None" in the log and null in the
    // event.
    install("kill -9 $$");
    supervisor_.start_bridge_sidecar();
    for (int short_runs = 1; auto const delay : { 1000ms, 2000ms, 4000ms, 8000ms, 8000ms }) {
        EXPECT_EQ(clock_.waitForSleeper(), delay);
        EXPECT_THAT(
            log_.take(), ElementsAre(fmt::format("[bridge] terminated code=None; restarting in {}ms", delay.count())));
        EXPECT_THAT(window_.take(), ElementsAre("bridge-terminated null"));
        // The fifth run is the last to be killed. The new script is installed before the clock
        // moves, so that the sixth start already runs it.
        if (short_runs++ == 5)
            install(long_running_script);
        clock_.advance(delay);
    }

    // 29.9 s is still a short run, 30 s is not.
    for (auto const& [run, delay] : { std::pair(29900ms, 8000ms), std::pair(30000ms, 500ms), std::pair(0ms, 1000ms) }) {
        // The 29.9 s run continues the series of short runs, so the delay stays at its maximum of
        // 8000 ms. The 30 s run ends the series and is followed by 500 ms; the 0 ms run then
        // counts as the first short one again, with 1000 ms.
        ASSERT_TRUE(window_.wait_for("bridge-log \"ready\""));
        // Forgets this "ready", so that the next round waits for the one of the restarted bridge.
        window_.take();
        clock_.advance(run);
        end_bridge();
        EXPECT_EQ(clock_.waitForSleeper(), delay);
        clock_.advance(delay);
    }
}

TEST_F(BridgeSupervisorTest, RetriesUntilTheExecutableExists)
{
    // Nothing is installed yet. A failed start backs off like a short run, but logs one line for
    // each attempt and no termination.
    supervisor_.start_bridge_sidecar();
    EXPECT_EQ(clock_.waitForSleeper(), 1000ms);
    clock_.advance(1000ms);
    EXPECT_EQ(clock_.waitForSleeper(), 2000ms);
    EXPECT_THAT(log_.take(), AllOf(SizeIs(2), Each(StartsWith("[bridge] sidecar binary missing: "))));
    EXPECT_THAT(window_.take(), Each(StartsWith("bridge-log \"sidecar binary missing: ")));

    install(long_running_script);
    clock_.advance(2000ms);
    EXPECT_TRUE(window_.wait_for("bridge-log \"ready\""));
}

TEST_F(BridgeSupervisorTest, DrainsLargeAmountsOfOutput)
{
    // The first 20000 lines come to about 1 MB, far more than a pipe holds, so the script can
    // finish only if its output is read while it runs. With 20000 lines from stderr and the
    // termination message, the log has 40001.
    install("yes 'a line of fifty characters, which fills the pipes' | head -n 20000; yes | head -n 20000 >&2");
    supervisor_.start_bridge_sidecar();
    EXPECT_EQ(clock_.waitForSleeper(), 1000ms);
    EXPECT_THAT(log_.take(), SizeIs(40001));
}

TEST_F(BridgeSupervisorTest, ShutsTheBridgeDownGracefully)
{
    install(long_running_script);
    testing::TestBridge bridge(home_.path());
    // The fake server and the script play one bridge together: the server accepts the request,
    // then the script exits with code 0.
    bridge.on_request("/internal/shutdown", [&](http::Request&, http::Reply& reply) {
        reply.send(202, R"({"ok":true})");
        bridge.stop_soon();
        end_bridge();
    });
    supervisor_.start_bridge_sidecar();
    ASSERT_TRUE(window_.wait_for("bridge-log \"ready\""));
    // Drops "ready", so that the last check shows that neither the graceful shutdown nor the calls
    // after it log anything.
    log_.take();

    {
        auto const time = auto_advance_clock(1ms); // faster, a busy computer would miss the time limits
        supervisor_.shut_down();
    }
    EXPECT_TRUE(all_ended());
    // The server is identified before it receives the token from config.json; the request to /info
    // carries neither a body nor a token.
    EXPECT_THAT(bridge.requests.take(), ElementsAre("GET /info  ", "POST /internal/shutdown {} Bearer stop-it"));
    EXPECT_TRUE(window_.wait_for("bridge-terminated 0"));

    supervisor_.shut_down();
    supervisor_.start_bridge_sidecar();
    EXPECT_THAT(tasks_.join(60s), IsEmpty());
    EXPECT_THAT(bridge.requests.take(), IsEmpty());
    EXPECT_THAT(log_.take(), IsEmpty());
}

constexpr auto forced = "[bridge] graceful shutdown timed out; forcing sidecar tree exit";

TEST_F(BridgeSupervisorTest, KillsTheProcessTreeOfAnUnresponsiveBridge)
{
    // setsid moves the second sleep to a session of its own, where killing only the script's
    // process group would not reach it. No TestBridge has written a config.json, so there is no
    // port to send a request to, and the clock stands still: the kill must not depend on time
    // passing.
    install("sleep 1000 & setsid sleep 1000 & echo ready; wait");
    supervisor_.start_bridge_sidecar();
    ASSERT_TRUE(window_.wait_for("bridge-log \"ready\""));
    supervisor_.shut_down();
    EXPECT_TRUE(all_ended());
    EXPECT_THAT(log_.take(), ElementsAre("[bridge] ready", forced));
    EXPECT_TRUE(window_.wait_for("bridge-terminated null"));
}

// The port in config.json may belong to a bridge that another process started.
TEST_F(BridgeSupervisorTest, KillsItsChildWhenAnotherBridgeTookTheShutdownRequest)
{
    install(long_running_script);
    testing::TestBridge other(home_.path());
    // Accepts the request and goes away, but doesn't call end_bridge(). The supervisor's own child
    // keeps running, so the reply alone must not count as success.
    other.on_request("/internal/shutdown", [&](http::Request&, http::Reply& reply) {
        reply.send(202, R"({"ok":true})");
        other.stop_soon();
    });
    supervisor_.start_bridge_sidecar();
    ASSERT_TRUE(window_.wait_for("bridge-log \"ready\""));
    auto const time = auto_advance_clock(1s);
    supervisor_.shut_down();
    EXPECT_TRUE(all_ended());
    EXPECT_THAT(log_.take(), Contains(forced));
}

TEST_F(BridgeSupervisorTest, ShutdownDuringStartupLeavesNoProcesses)
{
    install(long_running_script);
    // The delays are in real time and aim at different moments of the startup, from before the
    // task runs to after the script has started.
    for (auto delay = 0ms; delay < 15ms; delay += 1ms) {
        // shut_down() is permanent, so each round needs a new supervisor. Its tasks are joined
        // within the round, before it is destroyed.
        Tasks tasks(shell_.context(), log_);
        BridgeSupervisor supervisor(paths_, window_, tasks, log_);
        supervisor.start_bridge_sidecar();
        std::this_thread::sleep_for(delay);
        supervisor.shut_down();
        EXPECT_TRUE(all_ended()) << delay.count();
        EXPECT_THAT(tasks.join(60s), IsEmpty());
    }
}

TEST_F(BridgeSupervisorTest, StopsWhenTheShellsTasksAreCancelled)
{
    install(long_running_script);
    supervisor_.start_bridge_sidecar();
    ASSERT_TRUE(window_.wait_for("bridge-log \"ready\""));
    // Cancels the parent context of tasks_ without calling shut_down(); the task has to end its
    // child by itself.
    shell_.cancel();
    EXPECT_THAT(tasks_.join(60s), IsEmpty());
    EXPECT_TRUE(all_ended());
}

TEST_F(BridgeSupervisorTest, StopsForAnUpdateAndRestarts)
{
    testing::RecordedLog updates;
    install("exit 1");
    supervisor_.start_bridge_sidecar();
    EXPECT_EQ(clock_.waitForSleeper(), 1000ms);
    EXPECT_FALSE(supervisor_.stop_for_update(updates)); // no bridge is running; the pending restart is cancelled
    EXPECT_THAT(updates.take(), IsEmpty());

    install(long_running_script);
    // Unlike shut_down(), stop_for_update() allows a new start.
    supervisor_.start_bridge_sidecar();
    supervisor_.start_bridge_sidecar(); // ignored
    ASSERT_TRUE(window_.wait_for("bridge-log \"ready\""));
    EXPECT_EQ(running(), 1);
    EXPECT_TRUE(supervisor_.stop_for_update(updates));
    EXPECT_THAT(updates.take(), ElementsAre("[updater] shutting down bridge sidecar before installer hand-off"));
    EXPECT_TRUE(all_ended());

    window_.take();
    supervisor_.start_bridge_sidecar();
    ASSERT_TRUE(window_.wait_for("bridge-log \"ready\""));
    EXPECT_EQ(running(), 1);
}

} // namespace
} // namespace zelvik
