// Runs and builds through the real daemon, which is killed or gets company while the coding tool works.

#include "test_runtime_program.h"
#include "testing/git_sandbox.h"

namespace zelvik {
namespace {

using namespace std::chrono_literals;

class BuildProgram : public testing::RuntimeProgram {
protected:
    BuildProgram()
    {
        std::filesystem::create_directories(home / "bin");
        // copy_symlinks copies a link as a link. Without it the file that the link points to would
        // be copied.
        std::filesystem::copy(git.bin() / "git", home / "bin/git", std::filesystem::copy_options::copy_symlinks);
    }

    // The newest run, as /code-agent/runs lists it.
    json::Value listedRun() const
    {
        // An unreadable reply or an empty list gives a null value instead of a failure, so that a
        // polling condition can simply ask again.
        auto const listed = json::decode(send("GET", "/code-agent/runs")->body).value_or(json::Value());
        auto const* const runs = listed.find("runs") ? listed.find("runs")->array() : nullptr;
        return runs && !runs->empty() ? runs->front() : json::Value();
    }

    // What "codex" does from now on.
    void tool(std::string_view script) const
    {
        // Removing the file first gives the new script a file of its own, so a shell that still
        // has the old one open is not disturbed.
        std::filesystem::remove(home / "bin/codex");
        // Calls with another first argument than "exec" succeed at once and do nothing. The script
        // thus runs only when the tool is asked to work.
        testing::addProgram(home / "bin/codex", fmt::format("[ \"$1\" = exec ] || exit 0\n{}", script));
    }

    template <class Condition>
    static bool waitUntil(Condition const& condition)
    {
        // Polls every 5 ms for up to 30 seconds. The condition is checked once more at the end, so
        // that a change during the last sleep still counts.
        auto const limit = Context::background().withTimeout(30s);
        while (!condition() && limit.sleep(5ms)) { }
        return condition();
    }

    // Must stay before project, whose initializer uses it, since members are initialized in the
    // order of their declaration.
    testing::GitSandbox const git;
    Path const project = git.repository("project");
};

TEST_F(BuildProgram, ContinuesAfterTheBridgeWasKilled)
{
    constexpr auto met = R"({"results":[{"id":"c1","status":"met","reason":""}]})";
    testing::FakeModel const model(data / "models/chat.gguf", { .responses = { { { { .content = met } } } } });
    // The file "tool" is written after "greeting", so its presence proves that the work is there.
    // exec keeps the process ID that was just written, and the ignored PIPE signal, which survives
    // exec, lets the process outlive the daemon that read its output.
    tool("echo half > greeting; trap '' PIPE; echo $$ > tool; exec /bin/sleep 1000");
    startDaemon();
    signIn();
    json::Object const request { { "Workspace", project.native() }, { "Cli", "codex" }, { "Planner", "local" },
        { "Spec", "Add a greeting" },
        { "Criteria", json::Array { json::Object { { "ID", "c1" }, { "Text", "It greets" } } } },
        { "Caps", json::Object { { "MaxIterations", 1 }, { "MaxWallClockSecs", 600 } } } };
    auto const started = send("POST", "/code-agent/build", json::encode(json::Value(request)));
    ASSERT_EQ(started->status, 200) << started->body;
    auto const worktree = data / "worktrees/run-1";
    // Waits for the newline and not just for the file, because the process ID is read from it
    // later and must be complete.
    ASSERT_TRUE(waitUntil([&] { return readFile(worktree / "tool").value_or("").ends_with('\n'); }));
    daemon->process().kill();
    daemon->waitForExit();

    // The new script builds on what it finds: it can only write "hello after half" if the resumed
    // run starts with the work of the killed one.
    tool("read -r text < greeting; echo \"hello after $text\" > greeting");
    startDaemon();
    ASSERT_TRUE(waitUntil([&] { return listedRun().textAt("state") == "stopped"; })) << "its work is saved first";
    EXPECT_EQ(git.git(project, { "show", std::string(listedRun().textAt("branch")) + ":greeting" }), "half");
    auto const resumed = send("POST", "/code-agent/resume", R"({"RunID":"run-1"})");
    ASSERT_EQ(resumed->status, 200) << resumed->body;
    // Waiting for the end of "running" instead of for "done" lets a failed run end the wait at
    // once, and the next check then shows its error.
    ASSERT_TRUE(waitUntil([&] { return listedRun().textAt("state") != "running"; }));
    auto const run = listedRun();
    EXPECT_EQ(run.textAt("state"), "done") << run.textAt("error");
    EXPECT_EQ(git.git(project, { "show", std::string(run.textAt("branch")) + ":greeting" }), "hello after half");
    // The process ID is that of the first tool, which would sleep for 1000 seconds. No arguments
    // means that it no longer runs beside the second.
    EXPECT_TRUE(argumentsOf(std::stoi(readFile(worktree / "tool").value())).empty()) << "the first tool goes on";
}

TEST_F(BuildProgram, LeavesTheUsersRepositoryUnlockedWhenItEndsInMidCommit)
{
    auto const started = home / "started";
    git.commit(project, ".gitattributes", "slow filter=slow\n");
    // Git runs the clean filter when it adds the file "slow". The filter leaves a mark and then
    // sleeps, which holds git in the middle of its work with the index locked.
    git.git(project,
        { "config", "filter.slow.clean", fmt::format("/usr/bin/touch {}; exec /bin/sleep 1000", started.native()) });
    tool("echo half > slow");
    startDaemon();
    signIn();
    json::Object const request { { "Workspace", project.native() }, { "Cli", "codex" }, { "Task", "Greet" },
        { "Location", "checkout" }, { "ConversationID", 5 }, { "Branch", "work" } };
    ASSERT_EQ(send("POST", "/code-agent/run", json::encode(json::Value(request)))->status, 200);
    ASSERT_TRUE(waitUntil([&] { return std::filesystem::exists(started); }));
    // Without this check the one after the exit would prove nothing, as the lock might never have
    // existed.
    ASSERT_TRUE(std::filesystem::exists(project / ".git/index.lock"));
    daemon->process().terminate();
    EXPECT_EQ(daemon->waitForExit(), 0);
    EXPECT_FALSE(std::filesystem::exists(project / ".git/index.lock")) << "the user could not commit any more";
    // The run worked in the user's own checkout, so the tool's change must still be there although
    // its commit was cut short.
    EXPECT_EQ(readFile(project / "slow").value_or(""), "half\n");
}

TEST_F(BuildProgram, ASecondDaemonLeavesTheRunsOfTheFirstAlone)
{
    // The tool waits for a file named "go", which keeps the first run active for as long as the
    // test needs to start the second daemon and its run.
    tool("echo half > greeting; echo $$ > tool; while [ ! -e go ]; do /bin/sleep 0.05; done");
    startDaemon();
    signIn();
    auto const start = [&](testing::Daemon const& at) {
        json::Object const request { { "Workspace", project.native() }, { "Cli", "codex" }, { "Task", "Greet" } };
        auto const reply = at.send("POST", "/code-agent/run", json::encode(json::Value(request)));
        return std::string(json::decode(reply.body).value_or(json::Value()).textAt("id"));
    };
    ASSERT_EQ(start(*daemon), "run-1");
    auto const worktree = data / "worktrees/run-1";
    ASSERT_TRUE(waitUntil([&] { return readFile(worktree / "tool").value_or("").ends_with('\n'); }));

    testing::Daemon second(command({ "--mode", "daemon" }));
    EXPECT_EQ(start(second), "run-2") << "with the same number it would delete the folder";
    EXPECT_EQ(readFile(worktree / "greeting").value_or(""), "half\n");
    // Both tools are released in the same way, each after its "tool" file shows that it has
    // started in its own worktree.
    for (auto const* const name : { "run-1", "run-2" }) {
        auto const folder = data / "worktrees" / name;
        ASSERT_TRUE(waitUntil([&] { return std::filesystem::exists(folder / "tool"); }));
        EXPECT_TRUE(createFile(folder / "go", "", Access::Ordinary));
    }
    ASSERT_TRUE(waitUntil([&] { return listedRun().textAt("state") != "running"; }));
    EXPECT_EQ(listedRun().textAt("state"), "done") << listedRun().textAt("error");
    second.process().terminate();
    second.waitForExit();
}

} // namespace
} // namespace zelvik
