#include "runs/run_end.h"

#include <gmock/gmock.h>

namespace zelvik::runs {
namespace {

TEST(RunEnd, IsDecidedFromTheContextTheWorkAndWhetherItIsSaved)
{
    Cancellation stopped(Context::background());
    stopped.cancel();
    auto const running = Context::background();
    auto const expired = running.withTimeout({});
    Result<> const good;
    Result<> const exited = fail("codex exited");
    Result<> const unsaved = fail("disk full");
    struct {
        Context context;
        Result<> worked;
        Result<> saved;
        char const* state;
        char const* error;
    } const cases[] = {
        { running, good, good, "done", "" },
        { stopped.context(), good, good, "done", "" }, // it had finished before
        { running, exited, good, "error", "codex exited" },
        { stopped.context(), exited, good, "stopped", "" },
        { expired, exited, good, "error", "remote run time limit reached" },
        { running, good, unsaved, "error", "disk full" },
        { running, exited, unsaved, "error", "codex exited\ndisk full" },
        { stopped.context(), exited, unsaved, "error", "disk full" },
    };
    for (auto const& [context, worked, saved, state, error] : cases) {
        auto const end = RunEnd::of(context, worked, saved);
        EXPECT_STREQ(end.state(), state) << error;
        EXPECT_EQ(end.error, error);
        EXPECT_EQ(end.outcome().has_value(), std::string_view(error).empty()) << error;
    }
}

} // namespace
} // namespace zelvik::runs
