// Autonomous builds on a real repository, with a coding tool that is a shell script, and a provider that judges and
// reviews as the test says.
#pragma once

#include "builds/builds.h"
#include "codeagent/test_codeagent.h"
#include "testing/cloud.h"

namespace zelvik::builds {

// Fixture for whole builds run through the HTTP routes. A test posts with startBuild() or
// refusal(), and the fake model's turns are answered by answer(), so a test steers the outcome by
// filling `reviews` and by the members it passes to request().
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
        // The same name that request() sends as "Planner".
        described.Provider = described.AdapterID = "claude";
        model->setInstance(described);
        // The reply is chosen when the model is asked, not here, so a test may still fill
        // `reviews` after construction.
        model->setScript([this](testing::FakeAdapter::Turn& turn) { turn.answer(answer(turn.request)); });
        runtime.registry.Register(described.ID, model);
    }
    // Stops the agent while this struct's own members still exist. They are destroyed before the
    // base class, so leaving it to the base destructor would be too late for work that uses
    // `builds` or `completions`.
    ~TestBuilds() override { codeAgent.stop(); }

    // Judge requests are told apart by the start of their ID and find "c1" met, the criterion that
    // request() sends. Any other request takes the next entry of `reviews`: with one entry, the
    // first such request gets it and the second gets "VERDICT: PASS".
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

    // The body of a request to make the repository greet with "codex"; further members replace these.
    json::Object request(json::Object more = {}) const
    {
        // insert() leaves keys that are already present alone, so the caller's members win. They
        // win whole: passing "Caps" with just "MaxIterations" drops the other two limits. The test
        // command fails when the first line of `greeting` is "bye".
        more.insert({ { "Workspace", source.native() }, { "Cli", "codex" }, { "Planner", "claude" },
            { "PlannerModel", "model-a" }, { "Spec", "Add a greeting\nIt must be polite." },
            { "Criteria", json::Array { json::Object { { "ID", "c1" }, { "Text", "It greets" } } } },
            { "TestCmd", "read -r text < greeting; [ \"$text\" != bye ]" },
            { "Caps",
                json::Object {
                    { "MaxIterations", 5 }, { "MaxWallClockSecs", 600 }, { "MaxReviewRemediations", 2 } } } });
        return more;
    }
    std::string startBuild(json::Object more = {}) { return startedRun("/code-agent/build", request(std::move(more))); }

    std::string startedRun(std::string_view path, json::Object const& body)
    {
        auto const reply = call("POST", path, body);
        // An ASSERT cannot be used in a function that returns a value, so the test goes on after a
        // failure here.
        EXPECT_EQ(reply.status(), 200) << reply.body;
        return std::string(json::decode(reply.body).value_or(json::Value()).textAt("id"));
    }

    // "<status> <message>"
    std::string refusal(std::string_view path, json::Object const& body)
    {
        auto const reply = call("POST", path, body);
        return fmt::format("{} {}", reply.status(), json::decode(reply.body).value_or(json::Value()).textAt("error"));
    }

    Path worktree(std::string const& id) const { return home / "data/worktrees" / id; }

    // The type of each frame that describes the build's progress, until the build ends.
    static std::vector<std::string> frameTypes(generation::FrameQueue& frames)
    {
        std::vector<std::string> types;
        while (auto const frame = frames.pop(Context::background())) {
            // Cuts the five characters of "data:" and then the blanks around the payload, so
            // `data: {"type":"x"}` becomes `{"type":"x"}`. A payload that is not JSON, such as
            // [DONE], is skipped.
            auto const data = json::decode(text::trim(std::string_view(**frame).substr(5)));
            if (data && !data->textAt("type").empty())
                types.emplace_back(data->textAt("type"));
        }
        return types;
    }

    testing::Cloud cloud;
    std::shared_ptr<testing::FakeAdapter> const model = std::make_shared<testing::FakeAdapter>();
    std::vector<std::string> reviews; // the reviewer's replies; then it is satisfied
    // Order matters from here on: `completions` is built from `organisation`, and `builds` from
    // `completions` and `localModels`.
    skills::Skills organisation { config, tasks, log };
    completions::Completions completions { config, runtime, organisation };
    llmserver::LocalModels localModels { config, tasks, log };
    Builds builds { { codeAgent.runServices(), completions, nullptr }, localModels };
};

} // namespace zelvik::builds
