// The code agent on a real repository, with coding tools that are shell scripts.
#pragma once

#include "api/internal_secret.h"
#include "codeagent/codeagent.h"
#include "generation/frames.h"
#include "runs/test_runs.h"
#include "testing/fake_adapter.h"
#include "testing/fake_tools.h"

namespace zelvik::codeagent {

struct TestCodeAgent : ::testing::Test, testing::GitSandbox {
    TestCodeAgent()
    {
        codeAgent.registerRoutes(routes);
        runs.registerRoutes(routes);
    }
    ~TestCodeAgent() override
    {
        codeAgent.stop();
        root.cancel();
        EXPECT_TRUE(tasks.join(std::chrono::seconds(20)).empty());
    }

    http::RecordedReply call(std::string method, std::string_view target, json::Object const& body = {})
    {
        http::Request request(std::move(method), target, json::encode(json::Value(body)));
        request.headers.set("Origin", "zelvik-app://localhost");
        request.headers.set("X-Zelvik-Internal-Secret", api::internalLoopbackSecret());
        http::RecordedReply reply;
        routes.serve(request, reply);
        return reply;
    }

    // "<status> <body>"
    std::string post(std::string_view path, json::Object const& body)
    {
        auto const reply = call("POST", path, body);
        return fmt::format("{} {}", reply.status(), text::trim(reply.body));
    }

    // A run of "codex" on the repository; further members replace these. Returns its id.
    std::string start(json::Object more = {})
    {
        more.insert({ { "Workspace", source.native() }, { "Task", "Mend it" }, { "Cli", "codex" } });
        auto const reply = call("POST", "/code-agent/run", more);
        EXPECT_EQ(reply.status(), 200) << reply.body;
        return std::string(json::decode(reply.body).value_or(json::Value()).textAt("id"));
    }

    // Waits until the run has ended.
    runs::RunRecord finished(std::string const& id)
    {
        auto const run = runs.codeAgents().get(id);
        auto const generation = generations.registry.get(id);
        for (auto const limit = forever.withTimeout(std::chrono::seconds(100));
             !generation->isDone() && limit.sleep(std::chrono::milliseconds(2));) { }
        EXPECT_TRUE(generation->isDone());
        (void)run->lockLifecycle(); // the task holds it until the session has been told
        return run->record();
    }

    std::string output(std::string const& id) { return generations.registry.get(id)->contentString(); }

    Context const forever = Context::background();
    Path const source = repository("source");
    ConfigStore config { home / "config.json",
        { .tenant_id = 7, .user_id = 3, .local_data_dir = (home / "data").native() } };
    testing::RecordedLog log;
    testing::RecordedLog diagnostics;
    testing::TestClock clock { systemClock().now() };
    Cancellation root { forever };
    Tasks tasks { root.context(), log };
    std::unique_ptr<DB> const cache = OpenDB(home / "cache.db").value();
    std::unique_ptr<runtime::localAIRuntimeStore> const ledger
        = runtime::newLocalAIRuntimeStore(*cache, std::string(32, 'k'), clock).value();
    runtime::Runtime runtime { *ledger, "install-1", log, clock };
    testing::FakeTools tools;
    launch::ToolLauncher launcher { log, launch::Environment(tools.environment()) };
    agentcli::ToolSessions sessions;
    generation::Generation generations { config, *cache, tasks, log, clock };
    permission::Permission permission { config, *cache, tasks, clock };
    runs::Runs runs { config, diagnostics, [this](std::string const& id) { permission.broker.cancelGen(id); }, clock };
    CodeAgent codeAgent { { .config = config,
        .runtimeProfile = "desktop",
        .sealKey = nullptr,
        .launcher = launcher,
        .sessions = sessions,
        .generation = generations,
        .runtime = runtime,
        .permissions = permission.broker,
        .runs = runs,
        .openCode = [](auto&&...) -> Result<> { throw std::runtime_error("the engine is broken"); },
        .sandbox = // works until it is stopped
        [](Context const& context, auto const& run, auto const& generation) {
            while (context.sleep(std::chrono::hours(1))) { }
            run->change([](runs::RunRecord& record) { record.State = runs::RunState::stopped; });
            generation->finish();
        },
        .listeners = { [](Context const&) {}, [](Context const&, std::string const&) {} },
        .tasks = tasks,
        .log = log,
        .diagnostics = diagnostics } };
    api::RouteTable routes;
};

} // namespace zelvik::codeagent
