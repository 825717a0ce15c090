#include "runs/shell_command.h"

#include "platform/program.h"
#include "testing/temporary_home.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

namespace zelvik::runs {
namespace {

using ::testing::ElementsAre;
using ::testing::StartsWith;
using namespace std::chrono_literals;

Context const forever = Context::background();

TEST(ShellCommand, EndsWithEverythingItStarted)
{
    testing::TemporaryHome const home;
    ASSERT_EQ(mkfifo((home / "pipe").c_str(), 0600), 0);
    int const pipe = open((home / "pipe").c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    auto const result = runShellCommand(
        forever, home.path(), " exec 3>pipe; sleep 1000 >/dev/null 2>&1 & echo out; echo err >&2; echo end; exit 3 ");
    EXPECT_EQ(result.output, "out\nerr\nend\n");
    EXPECT_FALSE(result.ok);
    EXPECT_TRUE(waitForHangup(forever.withTimeout(60s), pipe)) << "the background process still has the pipe open";
    close(pipe);

    EXPECT_FALSE(runShellCommand(forever.withTimeout(50ms), home.path(), "sleep 1000").ok);
    EXPECT_TRUE(runShellCommand(forever, home / "none", " ").ok);
}

TEST(ShellCommand, GivesBrowserTestsAPort)
{
    EXPECT_THAT(
        isolatedGateEnv("npx PLAYWRIGHT test"), ElementsAre("CI=1", StartsWith("TEST_BASE_URL=http://localhost:")));
    EXPECT_TRUE(isolatedGateEnv("npm run build").empty());
}

} // namespace
} // namespace zelvik::runs
