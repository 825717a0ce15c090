// An organisation with skills, and a bridge that is signed in to it.
#pragma once

#include "base/tasks.h"
#include "skills/skill_sync.h"
#include "testing/cloud.h"
#include "testing/environment_variable.h"
#include "testing/recorded_log.h"
#include "testing/temporary_home.h"
#include "testing/test_clock.h"

#include <gmock/gmock.h>

namespace zelvik::testing {

// Members are declared in the order in which they need each other: the configuration takes the
// cloud's address and token, and the sync refers to configuration, cache, log and clock. The tasks
// come last and so are destroyed first, while all that the loop uses still exists.
class Organisation : public ::testing::Test {
protected:
    // Runs before the members are destroyed, so the loop's context has already ended when tasks_
    // goes.
    ~Organisation() override { root_.cancel(); }

    void startLoop()
    {
        tasks_.start("skill sync", [&](Context const& context) { sync_.runSkillSyncLoop(context); });
    }

    // Counts requests for single skills, failed ones included, but not those for the manifest.
    std::size_t fetched() const
    {
        return std::ranges::count_if(
            cloud_.requests(), [](auto const& request) { return request.path.starts_with("/ai-skill/cli/skill/"); });
    }

    // An empty token signs out. Only the configuration changes: a running loop isn't told, and a
    // test that wants it woken calls onSignedIn.
    void signIn(std::string token)
    {
        ASSERT_TRUE(config_.change([&](Config& config) { config.access_token = token; }));
    }

    TemporaryHome home_;
    EnvironmentVariable companionTool_ { "XDG_CONFIG_HOME", home_.path() };
    // Two skills are always on, two are triggered and one is a tombstone. Tests rely on these
    // numbers, and on the tombstone being last.
    Cloud cloud_ { { .skills = {
                         { .ID = 2, .Key = "tone", .Body = " Be kind. \n", .Activation = "always_on" },
                         { .ID = 1,
                             .Name = "Safety",
                             .Key = "safety",
                             .Description = "Before every repair",
                             .Body = "Unplug it first.",
                             .Activation = "always_on",
                             .Version = 3 },
                         { .ID = 4, .Name = "Solder", .Key = "solder", .Body = "Heat the joint." },
                         { .ID = 3,
                             .Name = "Glue",
                             .Key = "glue",
                             .Description = "Which glue holds what",
                             .Body = "Wood: white.",
                             .Version = 2 },
                         { .ID = 5, .Key = "tape", .Version = 7, .Deleted = true },
                     } } };
    ConfigStore config_ { home_ / "config.json",
        { .api_base = cloud_.base(),
            .access_token = cloud_.token,
            .tenant_id = 9,
            .local_data_dir = home_.path().string() } };
    RecordedLog log_;
    TestClock clock_;
    skills::skillCache cache_;
    skills::SkillSync sync_ { config_, cache_, log_, clock_ };
    Context const context_ = Context::background();

    Cancellation root_ { context_ };
    Tasks tasks_ { root_.context(), log_ };
};

} // namespace zelvik::testing
