#include "git/transfer.h"

#include "testing/error_text.h"
#include "testing/git_sandbox.h"

#include <gmock/gmock.h>
#include <thread>

namespace zelvik::git {
namespace {

using testing::errorText;
using namespace std::chrono_literals;

struct TransferTest : ::testing::Test, testing::GitSandbox {
    // Replaces git by a script that gets the arguments of the transfer.
    void replaceGit(std::string const& script)
    {
        std::filesystem::remove(bin() / "slow/git");
        testing::addProgram(bin() / "slow/git", "[ \"$1\" = config ] && exit\n" + script);
        path_.emplace("PATH", (bin() / "slow").native() + ":/bin:/usr/bin");
    }

    Result<> cloneApp(Context const& context, Duration silence) const
    {
        return clone(context, {}, "https://git.example/alice/app", "", home / "projects/app", silence);
    }

    std::optional<testing::EnvironmentVariable> path_;
    Context const forever = Context::background();
};

TEST_F(TransferTest, LimitsTheSilenceAndNotTheWhole)
{
    std::filesystem::create_directories(home / "projects");
    std::string const begin = "for folder; do :; done; mkdir -p \"$folder/.git\"\n";
    replaceGit(
        begin + R"(for step in 1 2 3 4 5 6 7 8 9; do printf 'Receiving objects: %s0%%\r' $step >&2; sleep 0.3; done)");
    auto const start = SteadyClock::now();
    EXPECT_EQ(errorText(cloneApp(forever, 2500ms)), "");
    EXPECT_GT(SteadyClock::now() - start, 2500ms);
    EXPECT_TRUE(std::filesystem::exists(home / "projects/app/.git"));

    std::filesystem::remove_all(home / "projects/app");
    replaceGit(begin + R"(for step in 1 2 3 4 5 6 7 8 9; do echo $step >>"$folder/.git/large-file"; sleep 0.3; done)");
    EXPECT_EQ(errorText(cloneApp(forever, 2500ms)), "");

    std::filesystem::remove_all(home / "projects/app");
    replaceGit(begin + "echo 'Receiving objects: 10%' >&2; exec sleep 1000");
    auto const hanging = cloneApp(forever, 300ms);
    EXPECT_TRUE(!hanging && hanging.error().is(Cause::DeadlineExceeded));
    Cancellation cancellation(forever);
    std::jthread const user([&] {
        while (std::filesystem::is_empty(home / "projects"))
            std::this_thread::sleep_for(1ms);
        cancellation.cancel();
    });
    auto const cancelled = cloneApp(cancellation.context(), 100s);
    EXPECT_TRUE(!cancelled && cancelled.error().is(Cause::Cancelled));
    EXPECT_TRUE(std::filesystem::is_empty(home / "projects")) << "half a clone";
}

TEST_F(TransferTest, ReplacesWhatAKilledBridgeHasLeft)
{
    publish(repository("source"), "alice/app");
    write(home / "projects/.app.zelvik-clone/.git/config", "half a clone");
    write(home / "projects/notes", "");
    {
        // The git of a killed bridge works on, and removes its folder when it fails.
        std::jthread const left([&](std::stop_token const& stopped) {
            std::error_code filesVanish;
            while (!stopped.stop_requested())
                std::filesystem::remove_all(home / "projects/.app.zelvik-clone", filesVanish);
        });
        EXPECT_EQ(errorText(cloneApp(forever, 100s)), "");
    }
    EXPECT_EQ(git(home / "projects/app", { "status", "--porcelain", "--branch" }), "## main...origin/main");
    EXPECT_FALSE(std::filesystem::exists(home / "projects/.app.zelvik-clone"));
    EXPECT_EQ(errorText(cloneApp(forever, 100s)), "the folder \"app\" exists already and is not empty");
}

TEST_F(TransferTest, ReportsTheCauseWithoutTheProgress)
{
    replaceGit(R"(printf 'remote: Counting objects: 50%%\rremote: Counting objects: 100%%, done.   \n' >&2
        printf 'Receiving objects: 10%%\rfatal: early EOF\n' >&2; exit 128)");
    auto const failed = transfer(forever, home.path(), {}, { "fetch" });
    ASSERT_FALSE(failed);
    EXPECT_EQ(gitMessage(failed.error()), "fatal: early EOF");
}

} // namespace
} // namespace zelvik::git
