#include "lifecycle/interview_route.h"

#include "lifecycle/plan_preview.h"
#include "lifecycle/planner.h"
#include "lifecycle/test_stages.h"
#include "testing/recorded_log.h"

namespace zelvik::lifecycle {
namespace {

using json::Array;
using json::Object;
using ::testing::ElementsAre;
using testing::FakeAdapter;
using ::testing::HasSubstr;
using ::testing::StartsWith;

std::string modelReply(interviewModelReply const& reply)
{
    return json::encode(reply);
}

interviewModelReply const plan { .done = true, .spec = "Mend the clock", .criteria = { "It ticks", "", "It rings" } };

// Changes the folder's state, also if it is called again.
void saveFile(Path const& folder)
{
    testing::GitSandbox::write(folder / "draft.txt", readFile(folder / "draft.txt").value_or("") + "more\n");
}

struct InterviewTest : testing::TestStages {
    InterviewTest() { route.registerRoutes(routes); }

    // Answers the turns of the interview in this order; the last reply is repeated.
    void script(FakeAdapter& adapter, std::vector<std::string> replies)
    {
        adapter.setScript([=, &adapter](Turn& turn) {
            turn.answer(replies[std::min(adapter.requests().size(), replies.size()) - 1]);
        });
    }

    // More members replace those of a turn of "claude" on the project.
    http::RecordedReply call(Object more, std::string method = "POST")
    {
        more.insert({ { "Workspace", project.native() }, { "Planner", "claude" } });
        http::Request request(std::move(method), "/code-agent/interview", json::encode(json::Value(more)));
        http::RecordedReply reply;
        routes.serve(request, reply);
        return reply;
    }

    // The JSON of a reply with status 200.
    json::Value ask(Object more)
    {
        auto const reply = call(std::move(more));
        EXPECT_EQ(reply.status(), 200) << reply.body;
        return json::decode(reply.body).value_or(json::Value());
    }

    std::string error(Object more)
    {
        auto const reply = call(std::move(more));
        return fmt::format("{} {}", reply.status(), json::decode(reply.body).value_or(json::Value()).textAt("error"));
    }

    static Array answers(std::size_t count)
    {
        Array list { Object { { "A", " Mend it " } } };
        while (list.size() < count)
            list.push_back(Object { { "Q", "Which one?" }, { "A", "The big one" } });
        return list;
    }

    static std::string encoded(json::Value const& reply, char const* key)
    {
        auto const* const member = reply.find(key);
        return member ? json::encode(*member) : "missing";
    }

private:
    Cancellation root_ { Context::background() };
    Tasks tasks_ { root_.context(), silentLog() };

protected:
    testing::EnvironmentVariable const bundled { "ZELVIK_BUNDLED_MODELS_DIR", "" };
    llmserver::LocalModels models { config, tasks_, silentLog() };
    InterviewRoute route { config, models, completions, runtime, nullptr, silentLog(), silentLog() };
    api::RouteTable routes;
};

TEST_F(InterviewTest, AsksAQuestionAndThenReturnsThePlan)
{
    auto& claude = addProvider();
    script(claude,
        { modelReply({ .question = "Which clock?", .options = { " big ", " " }, .testCmd = "go test" }),
            modelReply(plan) });
    testing::GitSandbox::write(project / "Makefile", "test:\n");
    auto const session = admit();
    Object const binding { { "RuntimeSessionID", session.ID }, { "RuntimeSegmentID", session.SegmentID } };

    auto request = binding;
    request["Answers"] = answers(1);
    auto reply = ask(request);
    EXPECT_EQ(reply.textAt("DraftID"), "draft-1");
    EXPECT_EQ(reply.textAt("Question"), "Which clock?");
    EXPECT_EQ(encoded(reply, "Options"), R"(["big"])");
    EXPECT_EQ(encoded(reply, "Done") + encoded(reply, "Criteria"), "false[]");
    EXPECT_EQ(encoded(reply, "SuggestedTestCmd") + encoded(reply, "SuggestedBuildCmd"), R"("go test""")");
    EXPECT_EQ(reply.find("LifecycleEvidence")->textAt("selectedInstanceId"), "claude-desktop");
    EXPECT_THAT(claude.requests().at(0).Input, HasSubstr(R"(Detected commands - test: "make test" build: "")"));

    request["DraftID"] = reply.textAt("DraftID");
    request["Answers"] = answers(2);
    reply = ask(request);
    EXPECT_EQ(reply.textAt("DraftID"), "draft-1");
    EXPECT_EQ(reply.textAt("DraftSpec"), "Mend the clock");
    EXPECT_EQ(encoded(reply, "Options") + encoded(reply, "Done"), "nulltrue");
    EXPECT_EQ(encoded(reply, "Criteria"), R"([{"ID":"c1","Text":"It ticks"},{"ID":"c3","Text":"It rings"}])");
    EXPECT_EQ(reply.textAt("SuggestedTestCmd"), "make test");
    EXPECT_EQ(reply.textAt("DesignPreviewHTML").size() + reply.textAt("DesignPreviewReason").size(), 0u);

    Lines recorded;
    auto const events = ledger->ListEvents(scope, session.ID, 0, runtime::maxEventsPerPage).value();
    for (auto const& event : events) {
        auto const& question = event.Data.Question;
        recorded.push_back(fmt::format("{} {}{}{}", event.Kind, event.Data.Text, event.Data.Summary,
            question ? question->RequestID + " " + question->Prompt : ""));
    }
    EXPECT_THAT(recorded,
        ElementsAre("message.completed  Mend it ", "question.requested draft-1:question:1 Which clock?",
            "message.completed The big one", "plan.updated Mend the clock"));
}

TEST_F(InterviewTest, TheSixthAnswerForcesAPlan)
{
    auto& claude = addProvider();
    script(claude, { modelReply({ .question = "Which wheel?" }) });
    EXPECT_EQ(encoded(ask({ { "Answers", answers(5) } }), "Done"), "false");
    EXPECT_EQ(encoded(ask({ { "Answers", answers(6) } }), "Done"), "true");
    EXPECT_FALSE(claude.requests().at(0).Input.contains("You have asked enough questions."));
    EXPECT_TRUE(claude.requests().at(1).Input.contains("You have asked enough questions."));
}

TEST_F(InterviewTest, APlannerThatAsksForTheTaskAgainMustPlan)
{
    auto& claude = addProvider();
    script(claude, { modelReply({ .question = "What do you want the agent to build?" }) });
    auto const reply = ask({ { "Answers", answers(1) } });
    EXPECT_EQ(claude.requests().size(), 2u);
    EXPECT_EQ(encoded(reply, "Done") + encoded(reply, "Question"), R"(true"")");
    EXPECT_EQ(reply.textAt("DraftSpec"), "Mend it");
    EXPECT_EQ(reply.find("Criteria")->array()->size(), 2u);

    EXPECT_EQ(encoded(ask({}), "Done"), "false"); // no task yet
    EXPECT_EQ(claude.requests().size(), 3u);
}

TEST_F(InterviewTest, ATaskWithoutAProjectGetsAnEmptyFolder)
{
    auto& claude = addProvider();
    bool wasEmpty = false;
    claude.setScript([&](Turn& turn) {
        wasEmpty = std::filesystem::is_empty(turn.request.WorkingDirectory);
        turn.answer(modelReply(plan));
    });
    ask({ { "Workspace", " " } });
    Path const folder = claude.requests().at(0).WorkingDirectory;
    EXPECT_THAT(folder.filename().native(), StartsWith("interview-noworkspace-"));
    EXPECT_TRUE(wasEmpty);
    EXPECT_FALSE(std::filesystem::exists(folder));
}

TEST_F(InterviewTest, AsksOnceMoreIfAFileWasSavedMeanwhile)
{
    auto& claude = addProvider();
    int saves = 1;
    claude.setScript([&](Turn& turn) {
        if (saves-- > 0)
            saveFile(project);
        turn.answer(modelReply(plan));
    });
    auto const reply = ask({ { "Answers", answers(1) } });
    EXPECT_EQ(reply.textAt("DraftSpec"), "Mend the clock");
    EXPECT_EQ(claude.requests().size(), 2u);
    EXPECT_THAT(encoded(reply, "LifecycleEvidence"), HasSubstr(R"("workspaceMutationDetected":true)"));

    saves = 9;
    EXPECT_EQ(error({ { "Answers", answers(1) } }), "502 read-only lifecycle runtime changed the workspace");
    EXPECT_EQ(claude.requests().size(), 4u);
}

TEST_F(InterviewTest, SaysWhyThePlannerCannotAnswer)
{
    addProvider().setScript([](Turn& turn) {
        turn.emit(airuntimeprotocol::EventKind::error, { .Message = "429 Too Many Requests", .Code = "runtime" });
    });
    auto const body = json::decode(call({}).body).value();
    EXPECT_EQ(body.textAt("error"), "429 Too Many Requests");
    EXPECT_EQ(body.textAt("Code"), "rate_limit");
}

TEST_F(InterviewTest, OnlyTheLedgersCopyOfThePlanHidesPasswords)
{
    auto& claude = addProvider();
    claude.setScript([](Turn& turn) {
        auto secret = plan;
        secret.spec = "Sign in with password=9f86d081884c7d65";
        turn.emit(airuntimeprotocol::EventKind::messageCompleted,
            { .Text = "[hidden]", .FullText = modelReply(secret), .Role = "assistant" });
        turn.emit(airuntimeprotocol::EventKind::statusChanged, { .Status = "completed" });
    });
    auto const session = admit();
    auto const reply = ask({ { "RuntimeSessionID", session.ID }, { "RuntimeSegmentID", session.SegmentID } });
    EXPECT_EQ(reply.textAt("DraftSpec"), "Sign in with password=9f86d081884c7d65");
    auto const events = ledger->ListEvents(scope, session.ID, 0, runtime::maxEventsPerPage).value();
    EXPECT_EQ(events.back().Data.Summary, "Sign in with password=[redacted]");
}

TEST_F(InterviewTest, RefusesWhatItCannotCarryOut)
{
    EXPECT_EQ(call({}, "GET").status(), 405);
    EXPECT_THAT(error({ { "Answers", "none" } }), StartsWith("400 bad JSON: "));
    EXPECT_THAT(error({ { "Execution", Object() } }), StartsWith("400 "));
    EXPECT_THAT(error({ { "Workspace", (home / "missing").native() } }), StartsWith("400 "));
    EXPECT_EQ(error({ { "Planner", "opencode" } }), "400 the selected opencode backend requires a sealed credential");
    EXPECT_THAT(error({ { "SubscriptionSealedCredential", "AAAA" } }), StartsWith("400 "));

    auto const reply = call({});
    EXPECT_EQ(reply.status(), 502);
    auto const body = json::decode(reply.body).value();
    EXPECT_EQ(body.textAt("error"), "no ready lifecycle runtime satisfies the resolved executor");
    EXPECT_EQ(body.find("LifecycleEvidence")->find("failure")->textAt("Code"), "selection");
    EXPECT_EQ(body.find("Code"), nullptr);

    setProfile("plan", { { "Skills", Array { Object { { "AISkillID", 9 } } } } });
    EXPECT_EQ(error({}), "502 load plan profile skills: configured review skill 9 is unavailable");
}

TEST_F(InterviewTest, AnExecutionSelectsThePlanner)
{
    auto& codex = addProvider("codex-desktop");
    script(codex, { modelReply(plan) });
    Object const agent { { "AdapterID", "claude-code" } };
    Object const planner { { "AdapterID", "codex-cli" }, { "ModelID", " model-a " } };
    ask({ { "Execution", Object { { "ProtocolVersion", 2 }, { "Agent", agent }, { "Planner", planner } } } });
    EXPECT_EQ(codex.requests().at(0).ModelID, "model-a");
}

TEST_F(InterviewTest, TheCloudPlansInsteadOfAMissingLocalModel)
{
    for (auto const& [name, planner] : { std::pair(" Claude ", "claude"), { "opencode", "opencode" } })
        EXPECT_EQ(effectivePlanner(config, models, name), planner);
    for (auto const* local : { "local", "llama", "" })
        EXPECT_EQ(effectivePlanner(config, models, local), "cloud");
    ASSERT_TRUE(config.change([](Config& values) { values.access_token = " "; }));
    EXPECT_EQ(effectivePlanner(config, models, "local"), "local");
}

TEST_F(InterviewTest, DrawsThePlan)
{
    auto& claude = addProvider();
    auto const drawn = [&](std::string const& answer) {
        claude.setScript([=](Turn& turn) { turn.answer(roleOf(turn) == "design" ? answer : modelReply(plan)); });
        auto const reply = ask({ { "WantDesignPreview", true } });
        return fmt::format("{}|{}", reply.textAt("DesignPreviewHTML"), reply.textAt("DesignPreviewReason"));
    };
    EXPECT_EQ(drawn(R"({"html":"```html\n<p>Tick</p>\n```"})"), "<p>Tick</p>|");
    EXPECT_EQ(claude.requests().at(1).Input,
        "Planned change (approved spec draft):\nMend the clock\n\nAcceptance criteria:\n- It ticks\n- It rings\n\n"
        "Produce the illustrative HTML preview document now.");
    auto const later = ask({ { "Plan",
        json::Object { { "Spec", "Mend the bell" },
            { "Criteria", json::Array { json::Object { { "ID", "c1" }, { "Text", "It rings" } } } } } } });
    EXPECT_EQ(later.textAt("DesignPreviewHTML"), "<p>Tick</p>");
    EXPECT_EQ(claude.requests().size(), 3u) << "no plan is made again";
    EXPECT_THAT(claude.requests().back().Input, HasSubstr("Mend the bell\n\nAcceptance criteria:\n- It rings\n"));
    EXPECT_EQ(drawn(R"({"html":""})"), "|preview model returned no markup");
    EXPECT_EQ(drawn(R"(Here: {"html":"<p>"})"), "|preview authoring failed: lifecycle runtime returned invalid JSON");

    claude.setScript([](Turn& turn) {
        if (roleOf(turn) == "design")
            saveFile(turn.request.WorkingDirectory);
        turn.answer(roleOf(turn) == "design" ? R"({"html":"<p>"})" : modelReply(plan));
    });
    EXPECT_THAT(std::string(ask({ { "WantDesignPreview", true } }).textAt("DesignPreviewReason")),
        StartsWith("preview authoring failed: "));

    setProfile("design", { { "PermissionPosture", "" } });
    EXPECT_EQ(ask({ { "WantDesignPreview", true } }).textAt("DesignPreviewReason"),
        "design profile unavailable: resolved lifecycle profile is incomplete");
}

TEST(PlanPreview, TakesAWholeDocumentUpToItsLimit)
{
    std::string const largest = "<p>" + std::string((512 << 10) - 3, 'x');
    struct {
        std::string document, expected;
    } const cases[] = {
        { " <p>``` ", "<p>```" },
        { "```\n<p>\n", "<p>" },
        { "``` ```", "preview model returned no markup" },
        { "```\n```", "preview model returned an empty document" },
        { largest, largest },
        { largest + "x", "preview document is 524289 bytes, above the 524288 byte cap" },
    };
    for (auto const& [document, expected] : cases) {
        auto const page = sanitizePlanPreviewHTML(document);
        EXPECT_EQ(page ? *page : page.error().text(), expected);
    }
    EXPECT_EQ(buildPlanPreviewUserPrompt(" Mend it ", {}),
        "Planned change (approved spec draft):\nMend it\nProduce the illustrative HTML preview document now.");
}

} // namespace
} // namespace zelvik::lifecycle
