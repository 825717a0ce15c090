// The sandbox with a container engine that is a shell script, and a real repository.
#pragma once

#include "generation/frames.h"
#include "runs/test_runs.h"
#include "sandbox/sandbox.h"
#include "testing/fake_container_engine.h"
#include "testing/fake_tools.h"

#include <thread>

namespace zelvik::sandbox {

struct SandboxTest : ::testing::Test, testing::GitSandbox {
    SandboxTest() { engine.add("docker", { .script = testing::fakeContainerEngine }); }
    ~SandboxTest() override
    {
        sandbox.engine.sandboxShutdownAll();
        EXPECT_TRUE(tasks.join(std::chrono::seconds(20)).empty());
    }

    std::shared_ptr<runs::codeAgentRun> makeRun(std::string cli = "claude", runs::RunParameters parameters = {})
    {
        auto run = std::make_shared<runs::codeAgentRun>(runs::RunRecord { .ID = "run-1",
                                                            .Workspace = source,
                                                            .Task = "Mend it",
                                                            .Cli = std::move(cli),
                                                            .Branch = "work",
                                                            .State = runs::RunState::running,
                                                            .Transport = "local-sandbox",
                                                            .Model = "small" },
            std::move(parameters), [] {});
        runs.codeAgents().put(run);
        return run;
    }

    // The folders of containers that are still there, and what they have left in the temporary folder.
    std::vector<std::string> leftovers() const
    {
        std::vector<std::string> found;
        std::error_code failure;
        for (auto const& folder : { engine.home() / "containers", temporaryFolder() }) {
            for (auto const& entry : std::filesystem::directory_iterator(folder, failure)) {
                auto const name = entry.path().filename().native();
                if (name.starts_with("zelvik-sbx-") || name.starts_with("zelvik-sandbox-"))
                    found.push_back(name);
            }
        }
        return found;
    }

    Context const forever = Context::background();
    Path const source = repository("source");
    Path const temporary = home / "tmp";
    bool const hasTemporary = std::filesystem::create_directory(temporary);
    testing::EnvironmentVariable const temporaryVariable { "TMPDIR", temporary.native() };
    ConfigStore config { home / "config.json", { .bridge_port = 4747, .local_data_dir = (home / "data").native() } };
    testing::RecordedLog log;
    testing::TestClock clock;
    testing::FakeTools engine;
    std::vector<std::string> variables = [this] {
        auto entries = engine.environment();
        entries.emplace_back("CLAUDE_CODE_OAUTH_TOKEN=the-real-secret");
        return entries;
    }();
    launch::Environment environment { variables };
    Tasks tasks { forever, log };
    std::unique_ptr<DB> const cache = OpenDB(home / "cache.db").value();
    generation::Generation generations { config, *cache, tasks, log, clock };
    llmserver::LocalModels localModels { config, tasks, log };
    runs::Runs runs { config, log, nullptr, clock };
    gateway::modelCredentialGateway gateway {
        { { "anthropic", "http://127.0.0.1:1" }, { "openai", "" }, { "openrouter", "" } }, clock
    };
    Sandbox sandbox { { .models = { config, environment, gateway, localModels },
        .installId = "install-1",
        .answers = generations.answers,
        .runs = runs,
        .log = log,
        .clock = clock } };
};

} // namespace zelvik::sandbox
