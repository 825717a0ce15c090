#include "git/transfer.h"

#include "net/http_server.h"
#include "testing/error_text.h"
#include "testing/git_sandbox.h"
#include "testing/recorded_log.h"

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

// Every user of the computer can read the command lines of git and of the programs that it starts.
TEST_F(TransferTest, APasswordInTheAddressStaysOutOfCommandLines)
{
    auto const remote = publish(repository("source"), "alice/app");
    git(remote, { "update-server-info" });
    testing::RecordedLog commandLines;
    std::atomic<int> refused = 0;
    auto const server = http::Server::listen(
        0,
        [&](http::Request& request, http::Reply& reply) {
            for (auto const& process : ownProcesses()) {
                if (process.program.filename().native().starts_with("git"))
                    commandLines.write(text::join(argumentsOf(process.id), " "));
            }
            auto const file = readFile(remotes() / request.path.substr(1));
            bool const isKnown = request.headers.get("Authorization") == "Basic YWRhOmIzdGE="; // ada:b3ta
            refused += !isKnown;
            reply.send(!isKnown ? 401 : file ? 200 : 404, file.value_or(""));
        },
        silentLog())
                            .value();
    std::jthread const serving([&] { (void)server->serve(); });
    auto const address = fmt::format("127.0.0.1:{}/alice/app", server->port());
    auto const folder = home / "projects/app";
    std::filesystem::create_directories(folder);
    EXPECT_EQ(errorText(clone(forever, {}, "http://ada:b3ta@" + address, "", folder)), "");
    EXPECT_TRUE(std::filesystem::exists(folder / "README"));
    EXPECT_EQ(git(folder, { "remote", "get-url", "origin" }), "http://" + address);
    EXPECT_EQ(errorText(transfer(forever, folder, {}, { "fetch", "--progress" })), "") << "it is kept";
    EXPECT_EQ(git(folder, { "config", "--get-urlmatch", "http.extraHeader", "http://" + address + ".git/info/lfs" }),
        "Authorization: Basic YWRhOmIzdGE=")
        << "for Git LFS";
    EXPECT_EQ(refused, 0);
    EXPECT_EQ(std::filesystem::status(folder / ".git/config").permissions(), std::filesystem::perms(0600));
    auto const seen = text::join(commandLines.take(), "\n");
    EXPECT_THAT(seen, ::testing::HasSubstr("remote-http"));
    EXPECT_THAT(seen, Not(::testing::HasSubstr("b3ta")));
    server->shutdown(0s);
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
