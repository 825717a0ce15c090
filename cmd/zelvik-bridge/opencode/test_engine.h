// An engine whose runs work in a real repository.
#pragma once

#include "generation/registry.h"
#include "launch/environment.h"
#include "opencode/engine.h"
#include "testing/error_text.h"
#include "testing/git_sandbox.h"
#include "testing/recorded_log.h"
#include "testing/test_clock.h"

#include <future>
#include <gmock/gmock.h>

namespace zelvik::opencode {

struct TestEngine : ::testing::Test, testing::GitSandbox {
    TestEngine()
    {
        git(source, { "worktree", "add", "-q", "-b", "work", worktree.native() });
        change([this](runs::RunRecord& record, runs::RunParameters& parameters) {
            record = { .ID = "run-1", .Workspace = source, .Task = "Tidy up", .Cli = "opencode" };
            record.WorktreeDir = worktree;
            record.Model = "scripted";
            parameters.engineProvider = "local";
        });
        run->credentials.installCredentialState({}, { .BaseURL = "http://127.0.0.1:1/v1" }, {});
    }

    void change(std::function<void(runs::RunRecord&, runs::RunParameters&)> const& function) const
    {
        auto record = run->record();
        auto parameters = run->parameters();
        function(record, parameters);
        run->change([&](runs::RunRecord& changed) { changed = record; });
        run->changeParameters([&](runs::RunParameters& changed) { changed = parameters; });
    }

    // The task's error; empty after a success. What it showed is in `output`.
    std::string execute(std::string const& task = "Go", Context const& context = Context::background())
    {
        launch::Environment const environment(variables);
        Engine const engine({ config, environment, models, permissions, generations, log, *engineClock });
        return testing::errorText(engine.spawnOpenCodeTask(context, *run, task, [this](std::string_view text) {
            std::lock_guard lock(mutex);
            output += text;
        }));
    }

    std::future<std::string> start(std::string const& task = "Go", Context const& context = Context::background())
    {
        return std::async(std::launch::async, [this, task, context] { return execute(task, context); });
    }

    // Waits for a held request; empty after 20 seconds without one.
    permission::pendingPermission nextHeld() const
    {
        for (auto const limit = Context::background().withTimeout(std::chrono::seconds(20));
             limit.sleep(std::chrono::milliseconds(1));) {
            if (auto held = permissions.pendingFor("run-1"); !held.empty())
                return held[0];
        }
        return {};
    }

    Path const source = repository("source");
    Path const worktree = home / "tree";
    std::vector<std::string> variables { "HOME=" + home.path().native(), "PATH=" + bin().native() + ":/usr/bin:/bin" };

    ConfigStore config { home / "config.json", { .local_data_dir = (home / "data").native() } };
    testing::RecordedLog log;
    testing::TestClock clock;
    Clock* engineClock = &clock;
    Cancellation root { Context::background() };
    Tasks tasks { root.context(), log };
    llmserver::LocalModels models { config, tasks, log };
    generation::genRegistry generations;
    permission::permissionBroker permissions { [] { return permission::defaultRuleset(); }, tasks, clock };
    std::shared_ptr<runs::codeAgentRun> const run
        = std::make_shared<runs::codeAgentRun>(runs::RunRecord { .ID = "run-1" }, runs::RunParameters {}, nullptr);

    std::mutex mutex;
    std::string output; // guarded by mutex while a task runs
};

} // namespace zelvik::opencode
