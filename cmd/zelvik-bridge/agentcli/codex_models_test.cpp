#include "agentcli/codex_models.h"

#include "testing/fake_tools.h"
#include "testing/recorded_log.h"
#include "testing/test_clock.h"

#include <gmock/gmock.h>

namespace zelvik::agentcli {
namespace {

using namespace std::chrono_literals;

TEST(CodexModels, KeepsTheListWhenCodexFailsAndAsksAgainLater)
{
    testing::FakeTools tools;
    testing::RecordedLog log;
    testing::TestClock clock;
    launch::ToolLauncher launcher(log, launch::Environment(tools.environment()));
    CodexModels models(launcher, clock);
    auto const count = [&] { return models.availableCodexModelsWithReadiness(Context::background(), false).size(); };
    EXPECT_EQ(count(), 0u) << "Codex is not installed";

    launcher.resetCLILaunchCache();
    tools.add(
        "codex", { .script = R"(echo '{"models":[{"slug":"gpt-x","display_name":"GPT X","visibility":"list"}]}')" });
    Cancellation client(Context::background());
    client.cancel();
    models.availableCodexModelsWithReadiness(client.context(), true);
    EXPECT_EQ(count(), 1u) << "a client that has left doesn't delay the next attempt";

    tools.add("codex", { .script = "exit 1" });
    clock.advance(301s);
    EXPECT_EQ(count(), 1u);
    tools.add("codex",
        { .script = R"(echo '{"models":[{"slug":"a","display_name":"A","visibility":"list"},)"
                    R"({"slug":"b","display_name":"B","visibility":"list"}]}')" });
    EXPECT_EQ(count(), 1u);
    clock.advance(301s);
    EXPECT_EQ(count(), 2u);
    models.forget();
    tools.add("codex", { .script = "exit 1" });
    EXPECT_EQ(count(), 0u);
}

} // namespace
} // namespace zelvik::agentcli
