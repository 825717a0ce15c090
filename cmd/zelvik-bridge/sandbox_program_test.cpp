// A coding tool in a container, and a real daemon that is told to end.

#include "test_runtime_program.h"
#include "testing/fake_container_engine.h"
#include "testing/git_sandbox.h"

namespace zelvik {
namespace {

using SandboxProgram = testing::RuntimeProgram;

TEST_F(SandboxProgram, ASignalStopsRunsAndBuildsWithTheirContainersAndKeepsTheWork)
{
    testing::FakeModel const model(data / "models/chat.gguf");
    testing::GitSandbox const git;
    auto const project = git.repository("project");
    std::filesystem::create_directories(home / "bin");
    std::filesystem::copy(git.bin() / "git", home / "bin/git", std::filesystem::copy_options::copy_symlinks);
    testing::addProgram(home / "bin/docker", fmt::format("PATH=$PATH:/usr/bin:/bin\n{}", testing::fakeContainerEngine));
    // The daemon also runs it outside the container, to ask for its version.
    testing::addProgram(home / "bin/claude",
        "[ -n \"$CONTAINER\" ] || exit 1; echo half > greeting; touch $CONTAINER/busy; exec sleep 1000");

    json::Object const sandboxed { { "Workspace", project.native() }, { "Cli", "claude" }, { "Branch", "work" },
        { "Transport", "local-sandbox" } };
    json::Object run = sandboxed;
    run["Task"] = "Add a greeting";
    json::Object build = sandboxed;
    build.insert({ { "Planner", "local" }, { "Spec", "Add a greeting" },
        { "Criteria", json::Array { json::Object { { "ID", "c1" }, { "Text", "It greets" } } } } });
    for (auto const& [path, request] : { std::pair("/code-agent/run", run), { "/code-agent/build", build } }) {
        SCOPED_TRACE(path);
        startDaemon({ "CLAUDE_CODE_OAUTH_TOKEN=the-real-secret" });
        signIn();
        auto const started = send("POST", path, json::encode(json::Value(request)));
        ASSERT_EQ(started->status, 200) << started->body;
        std::string const id(json::decode(started->body)->textAt("id"));
        auto const device = json::decode(readFile(data / "device.json").value()).value();
        auto const container = home / "containers" / fmt::format("zelvik-sbx-{}-{}", device.textAt("install_id"), id);
        auto const limit = Context::background().withTimeout(std::chrono::seconds(30));
        while (!std::filesystem::exists(container / "busy") && limit.sleep(std::chrono::milliseconds(5))) { }
        ASSERT_TRUE(std::filesystem::exists(container / "busy"));

        daemon->process().terminate();
        EXPECT_EQ(daemon->waitForExit(), 0);
        EXPECT_FALSE(std::filesystem::exists(container));
        auto const record = json::decode(readFile(data / "worktrees" / (id + ".json")).value()).value();
        EXPECT_EQ(record.textAt("state"), "stopped") << record.textAt("error");
        EXPECT_EQ(git.git(project, { "show", std::string(record.textAt("branch")) + ":greeting" }), "half");
    }
}

} // namespace
} // namespace zelvik
