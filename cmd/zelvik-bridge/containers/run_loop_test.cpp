#include "containers/run_loop.h"

#include "base/text.h"
#include "testing/test_clock.h"

#include <future>
#include <gmock/gmock.h>

namespace zelvik::containers {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;
using ::testing::StartsWith;

Context const forever = Context::background();

// What the loop has returned, in one line.
std::string describe(LoopResult const& result)
{
    return fmt::format("{}{}{}{}", result.Iterations, result.Completed ? " completed" : "",
        result.Stopped ? " stopped" : "", result.Err ? " " + result.Err->text() : "");
}

IterationFunc printing(std::string output, Result<> result = {})
{
    return [=](Context const&, int, LineCallback const& onLine) {
        for (auto const line : text::split(output, '\n'))
            onLine(line);
        return result;
    };
}

TEST(RunLoop, EndsWhenTheToolSaysThatItIsDone)
{
    auto const prompt = IterationPrompt("Fix it", 1);
    struct {
        std::string output;
        Result<> exit;
        std::string result;
    } const cases[] = {
        { "All done: <promise>COMPLETE</promise>.", {}, "1 completed" },
        { "<promise>COMPLETE</promise>", fail("exit status 1"), "1 completed" },
        { "I give up", fail("exit status 1"), "1 exit status 1" },
        { "Not yet", {}, "2 sandbox: the agent did not signal completion within 2 iterations" },
        // The tool has only printed its prompt.
        { "user\n" + prompt + "error: no connection", fail("exit status 1"), "1 exit status 1" },
        { text::replaceAll(prompt, "\n", "\\n"), fail("exit status 1"), "1 exit status 1" },
        { prompt + "I fixed it.\n<promise>COMPLETE</promise>", {}, "1 completed" },
        { IterationPrompt("Earlier answer:\nDone.\n<promise>COMPLETE</promise>\nNow fix that", 1)
                + "error: no connection",
            fail("exit status 1"), "1 exit status 1" },
    };
    for (auto const& [output, exit, result] : cases)
        EXPECT_EQ(describe(RunLoop(forever, { .MaxIterations = 2 }, printing(output, exit), nullptr)), result)
            << output;
}

TEST(RunLoop, LimitsTheIterations)
{
    struct {
        std::int64_t limit;
        int iterations;
    } const cases[] = { { 0, 5 }, { -1, 5 }, { 1, 1 }, { 10, 10 }, { 11, 10 }, { 1ll << 40, 10 } };
    for (auto const& [limit, iterations] : cases)
        EXPECT_EQ(RunLoop(forever, { .MaxIterations = limit }, printing(""), nullptr).Iterations, iterations) << limit;

    std::string progress;
    RunLoop(forever, { .MaxIterations = 2 }, printing(""), [&](auto text) { progress += text; });
    EXPECT_EQ(progress, "\n[sandbox] iteration 1/2\n\n[sandbox] iteration 2/2\n");
    EXPECT_THAT(IterationPrompt(" Fix it\n", 1), StartsWith("TASK:\nFix it\n\n"));
    EXPECT_THAT(IterationPrompt("Fix it", 2), AllOf(StartsWith("Continue "), HasSubstr("\n\nTASK:\nFix it\n\n")));
}

TEST(RunLoop, StopsWithItsCaller)
{
    Cancellation stop(forever);
    auto const stopIn = [&](int last) {
        return [&stop, last](Context const& context, int iteration, LineCallback const&) -> Result<> {
            if (iteration == last)
                stop.cancel();
            return context.check();
        };
    };
    EXPECT_EQ(describe(RunLoop(stop.context(), {}, stopIn(2), nullptr)), "2 stopped");
    EXPECT_EQ(describe(RunLoop(stop.context(), {}, stopIn(1), nullptr)), "0 stopped");
}

TEST(RunLoop, CancelsASilentTool)
{
    testing::TestClock clock;
    std::atomic lastRequest = SteadyTime();
    LoopOpts const options { .IdleTimeout = 60s, .LastRequest = [&] { return lastRequest.load(); } };
    std::promise<LineCallback> started;
    auto const waitForCancel = [&](Context const& context, int, LineCallback const& onLine) -> Result<> {
        started.set_value(onLine);
        return context.sleep(20s); // the loop cancels it
    };
    auto loop = std::async(
        std::launch::async, [&] { return describe(RunLoop(forever, options, waitForCancel, nullptr, clock)); });
    auto const print = started.get_future().get();
    for (int i = 0; i < 20; ++i) { // for five minutes
        EXPECT_EQ(clock.waitForSleeper(), 15s);
        if (i < 10)
            print("still working");
        else
            lastRequest = clock.steadyNow(); // it asks its model, and prints nothing
        clock.advance(15s);
    }
    for (int i = 0; i < 4; ++i) { // the last request was 15 seconds ago
        EXPECT_NE(clock.waitForSleeper(), Duration::max());
        clock.advance(15s);
    }
    EXPECT_EQ(loop.get(), "1 sandbox: agent produced no output within the idle timeout");
}

} // namespace
} // namespace zelvik::containers
