// Runs on a real repository, for tests.
#pragma once

#include "runs/runs.h"
#include "testing/error_text.h"
#include "testing/git_sandbox.h"
#include "testing/recorded_log.h"
#include "testing/test_clock.h"

#include <gmock/gmock.h>

namespace zelvik::runs {

struct TestRuns : ::testing::Test, testing::GitSandbox {
    Context const forever = Context::background();
    Path const source = repository("source");
    ConfigStore const config { home / "config.json", { .tenant_id = 7, .local_data_dir = (home / "data").native() } };
    Path const worktrees = home / "data/worktrees";
    testing::RecordedLog diagnostics;
    testing::TestClock clock;
    std::vector<std::string> denied; // the runs whose permission requests were denied
    Runs runs { config, diagnostics, [this](std::string const& id) { denied.push_back(id); }, clock };

    static std::shared_ptr<codeAgentRun> makeRun(
        RunRecord record, std::function<void()> cancel = [] {})
    {
        return std::make_shared<codeAgentRun>(std::move(record), RunParameters {}, std::move(cancel));
    }

    // A finished run with a worktree on the branch "work".
    std::shared_ptr<codeAgentRun> finishedRun(std::string const& id = "run-1", std::string const& branch = "work")
    {
        auto const folder = runs.worktrees.setupWorktree(forever, source, branch, "main", id).value();
        auto run = makeRun({ .ID = id,
            .Workspace = source,
            .BaseBranch = "main",
            .Branch = branch,
            .State = RunState::done,
            .FinishedAt = clock.now(),
            .WorktreeDir = folder });
        EXPECT_TRUE(runs.store.persistRunManifest(*run));
        runs.codeAgents().put(run);
        return run;
    }

    // "<status> <body>"
    std::string post(std::string const& path, std::string body, std::string const& method = "POST")
    {
        api::RouteTable routes;
        runs.registerRoutes(routes);
        http::Request request(method, path, std::move(body));
        http::RecordedReply reply;
        routes.serve(request, reply);
        return fmt::format("{} {}", reply.status(), text::trim(reply.body));
    }
};

} // namespace zelvik::runs
