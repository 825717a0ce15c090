// Autonomous builds on a real repository, with a coding tool that is a shell script, and a provider that judges and
// reviews as the test says.
#pragma once

#include "builds/builds.h"
#include "codeagent/test_codeagent.h"
#include "testing/cloud.h"

namespace zelvik::builds {

struct TestBuilds : codeagent::TestCodeAgent {
    TestBuilds()
    {
        builds.registerRoutes(routes);
        EXPECT_TRUE(config.change([this](Config& changed) {
            changed.api_base = cloud.base();
            changed.access_token = cloud.token;
            changed.tenant_id = changed.user_id = 1;
        }));
        auto described = testing::sampleProviderInstance("claude-desktop");
        described.Provider = described.AdapterID = "claude";
        model->setInstance(described);
        model->setScript([this](testing::FakeAdapter::Turn& turn) { turn.answer(answer(turn.request)); });
        runtime.registry.Register(described.ID, model);
    }
    ~TestBuilds() override { codeAgent.stop(); }

    std::string answer(airuntimeprotocol::ExecutionRequest const& request)
    {
        if (request.RequestID.starts_with("lifecycle:judge"))
            return R"({"results":[{"id":"c1","status":"met","reason":"It greets"}]})";
        if (reviews.empty())
            return "VERDICT: PASS";
        auto const review = reviews.front();
        reviews.erase(reviews.begin());
        return review;
    }

    // Starts a build of "codex" that makes the repository greet; further members replace these.
    std::string startBuild(json::Object more = {})
    {
        more.insert({ { "Workspace", source.native() }, { "Cli", "codex" }, { "Planner", "claude" },
            { "PlannerModel", "model-a" }, { "Spec", "Add a greeting\nIt must be polite." },
            { "Criteria", json::Array { json::Object { { "ID", "c1" }, { "Text", "It greets" } } } },
            { "TestCmd", "read -r text < greeting; [ \"$text\" != bye ]" },
            { "Caps",
                json::Object {
                    { "MaxIterations", 5 }, { "MaxWallClockSecs", 600 }, { "MaxReviewRemediations", 2 } } } });
        return startedRun("/code-agent/build", more);
    }

    std::string startedRun(std::string_view path, json::Object const& body)
    {
        auto const reply = call("POST", path, body);
        EXPECT_EQ(reply.status(), 200) << reply.body;
        return std::string(json::decode(reply.body).value_or(json::Value()).textAt("id"));
    }

    testing::Cloud cloud;
    std::shared_ptr<testing::FakeAdapter> const model = std::make_shared<testing::FakeAdapter>();
    std::vector<std::string> reviews; // the reviewer's replies; then it is satisfied
    skills::Skills organisation { config, tasks, log };
    completions::Completions completions { config, runtime, organisation };
    llmserver::LocalModels localModels { config, tasks, log };
    Builds builds { { codeAgent.runServices(), completions, nullptr }, localModels };
};

} // namespace zelvik::builds
