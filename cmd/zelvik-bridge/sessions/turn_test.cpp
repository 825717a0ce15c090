#include "sessions/test_sessions.h"
#include "toolcontext/instructions.h"

namespace zelvik::sessions {
namespace {

using namespace airuntimeprotocol;
using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

constexpr auto input = "message.completed Hi";
constexpr auto running = "status.changed running";
constexpr auto failure = "error execution_failed";

class Turns : public testing::TestSessions {
protected:
    // As real adapters do, the provider reports an error when its context ends.
    static void runUntilCancelled(Turn& turn)
    {
        turn.emit(EventKind::statusChanged, { .Status = "running" });
        (void)turn.context.sleep(1h);
        turn.emit(EventKind::error, { .Message = "cancelled", .Code = "provider_error" });
    }

    ExecutionRequest requestIn(std::string const& toolProfile, std::string const& resourceType, json::Object body)
    {
        auto request = admissionRequest(toolProfile + resourceType);
        request.ToolProfile = toolProfile;
        request.ResourceType = resourceType;
        request.ResourceRef = resourceType.empty() ? "" : "7";
        request.LogicalConversationID = "site:42";
        session = admit(request);
        EXPECT_THAT(turn(request.ClientRequestID, std::move(body)), ::testing::Contains("status.changed completed"));
        return provider->requests().back();
    }
};

TEST_F(Turns, StreamsEachEventAsItIsStored)
{
    auto const reply = post("turn", turnBody("t1"));
    EXPECT_THAT(frames(reply),
        ElementsAre(
            input, running, "message.delta Hello", "message.completed Hello", "status.changed completed", "done"));
    EXPECT_EQ(reply.body, call("GET", "session/" + session.ID + "/event", {}, "text/event-stream").body);
    EXPECT_EQ(turnStatus("t1"), "completed");
    EXPECT_THAT(logged(),
        ::testing::AllOf(HasSubstr(R"(result="success" stage="complete")"), ::testing::Not(HasSubstr("Hello"))));

    turn("t2", { { "Resume", true } });
    EXPECT_THAT(provider->calls(), ElementsAre("Start", "Resume"));
    EXPECT_EQ(provider->requests().back().ResumeCursor, "native-1");
    EXPECT_EQ(provider->requests().back().LogicalConversationID, session.LogicalConversationID);
    EXPECT_EQ(storedEvents(session).size(), 10u);
}

TEST_F(Turns, IsRefusedWithAStatusBeforeItBegins)
{
    EXPECT_EQ(post("turn", { { "RequestID", " " } }).status(), 400);
    EXPECT_THAT(logged(), HasSubstr(R"(stage="validation" missing="RequestID,SegmentID")"));
    EXPECT_EQ(call("POST", "session/unknown/turn", json::encode(turnBody("t1"))).status(), 404);
    ASSERT_TRUE(runtime.registry.Close());
    EXPECT_EQ(post("turn", turnBody("t1")).status(), 404);
    EXPECT_THAT(column("SELECT 1 FROM ai_runtime_turns"), ElementsAre());
}

TEST_F(Turns, TheProvidersEventsDecideTheStatus)
{
    struct {
        Lines statuses; // "!" is an error event
        std::string status;
        std::string lastEvent;
    } const cases[] = {
        { { " Completed " }, "completed", "status.changed  Completed " },
        { { "cancelled" }, "interrupted", "status.changed cancelled" },
        { { "interrupted", "completed" }, "interrupted", "status.changed completed" },
        { { "cancelled", "!" }, "failed", "error quota" },
        { { "!", "interrupted", "completed" }, "failed", "status.changed completed" },
        { { "running" }, "failed", failure }, // the provider died
        { {}, "failed", failure },
    };
    for (int number = 0; auto const& each : cases) {
        provider->setScript([&](Turn& turn) {
            for (auto const& status : each.statuses) {
                status == "!" ? turn.emit(EventKind::error, { .Message = "no", .Code = "quota" })
                              : turn.emit(EventKind::statusChanged, { .Status = status });
            }
        });
        auto const id = std::to_string(++number);
        auto const lines = turn(id);
        EXPECT_THAT(std::vector(lines.end() - 2, lines.end()), ElementsAre(each.lastEvent, "done")) << id;
        EXPECT_EQ(turnStatus(id), each.status) << id;
    }
}

TEST_F(Turns, AFailureAfterTheBeginningEndsTheStreamWithAnError)
{
    auto const expectFailure = [&](std::string const& stage, json::Object body = {}) {
        auto const id = std::to_string(storedEvents(session).size());
        auto const lines = turn(id, std::move(body));
        EXPECT_THAT(std::vector(lines.end() - 2, lines.end()), ElementsAre(failure, "done")) << stage;
        EXPECT_EQ(turnStatus(id), "failed") << stage;
        EXPECT_THAT(logged(), HasSubstr(fmt::format(R"(result="failed" stage="{}")", stage)));
    };
    expectFailure("input_event", { { "Input", " " } });
    expectFailure("execution_validation", { { "Profile", "poetry" } });
    expectFailure("execution_intent", { { "Instructions", std::string(300 << 10, 'x') } });
    expectFailure("adapter_resume", { { "Resume", true } });
    provider->setFailure("Start", Error("no such program"));
    expectFailure("adapter_start");
    provider->setFailure("Start", std::nullopt);
    provider->setNativeSessionRef(" ");
    expectFailure("adapter_start");

    instance.Capabilities = { .TextOutput = true };
    provider->setInstance(instance);
    turn("without sessions");
    EXPECT_EQ(turnStatus("without sessions"), "completed");
}

TEST_F(Turns, SaysWhyAProviderFailedToTheLogAndByACodeToThePage)
{
    struct {
        char const* code;
        char const* message;
        char const* shown;
    } const cases[] = {
        { "provider", "You've hit your usage limit. api_key=sk-12345678901234567890", "error rate_limit" },
        { "opencode", "unexpected status 401 Unauthorized", "error authentication_failed" },
        { "overloaded", "Claude is temporarily overloaded", "error overloaded" },
        { "max_turns", "Claude reached the configured turn limit", "error max_turns" },
        { "provider", "It broke", "error provider" },
    };
    for (int number = 0; auto const& [code, message, shown] : cases) {
        provider->setScript([&](Turn& turn) { turn.emit(EventKind::error, { .Message = message, .Code = code }); });
        EXPECT_THAT(turn(std::to_string(++number)), ElementsAre(input, shown, "done"));
        auto const lines = logged();
        auto const words = std::string_view(message).substr(0, 8);
        EXPECT_THAT(lines, HasSubstr(R"(result="failed" stage="provider")"));
        EXPECT_THAT(lines, HasSubstr(words));
        EXPECT_THAT(lines, ::testing::Not(HasSubstr("sk-123")));
    }

    provider->setFailure("Start", Error("Claude Code is not signed in"));
    EXPECT_THAT(turn("refused"), ElementsAre(input, "error authentication_failed", "done"));
}

TEST_F(Turns, AFullDiskIsCalledThat)
{
    std::string const text(200 << 10, 'x');
    execute("PRAGMA max_page_count = 1"); // which means the current size
    auto const full = "error disk_full";
    EXPECT_THAT(turn("t1", { { "Input", text } }), ElementsAre(full, "done"));
    auto const refusal = call("POST", "session/", json::encode(admissionRequest(std::string(100'000, 'x'))));
    EXPECT_EQ(refusal.status(), 507);
    EXPECT_THAT(refusal.body, HasSubstr("no space left on device"));
}

TEST_F(Turns, AProviderThatSendsRubbishIsStoppedBeforeTheTurnEnds)
{
    std::atomic<bool> exited = false;
    provider->setScript([&](Turn& turn) {
        turn.emit("no.such.kind", {});
        while (!turn.context.ended() && turn.emit(EventKind::messageDelta, { .Text = "flood" })) { }
        exited = true;
    });
    EXPECT_THAT(turn("t1"), ElementsAre(input, failure, "done"));
    EXPECT_TRUE(exited);
    EXPECT_EQ(turnStatus("t1"), "failed");
}

TEST_F(Turns, EventsThatAreQueuedTogetherAreStoredUpToTheFirstBadOne)
{
    auto const queue = std::make_shared<EventQueue>(8);
    EventStream stream(queue);
    auto const delta = [](char const* id, char const* text) {
        return EventEnvelope { .EventID = id, .Kind = EventKind::messageDelta, .Data = { .Text = text } };
    };
    for (auto const& event : { delta("2", "b"), delta("3", ""), delta("4", "d") })
        queue->tryPush(event);

    TurnRecorder recorder(runtime, key(session, "t1"));
    std::vector<EventEnvelope> shown;
    EXPECT_FALSE(recorder.appendFromProvider(
        client.context(), delta("1", "a"), stream, [&](auto const& event) { shown.push_back(event); }));
    EXPECT_THAT(storedEvents(session), ElementsAre("message.delta a", "message.delta b"));
    EXPECT_EQ(json::encode(shown), json::encode(ledger->ListEvents(scope, session.ID, 0, 0).value()));
}

TEST_F(Turns, ALedgerThatRefusesEventsFailsTheTurnWithoutShowingThem)
{
    execute("CREATE TRIGGER full BEFORE INSERT ON ai_runtime_events WHEN new.sequence > 2 "
            "BEGIN SELECT RAISE(ABORT, 'disk full'); END");
    EXPECT_THAT(turn("t1"), ElementsAre(input, running, failure, "done"));
    EXPECT_EQ(turnStatus("t1"), "failed");

    execute("DROP TRIGGER full");
    turn("t2");
    EXPECT_EQ(turnStatus("t2"), "completed");
    EXPECT_THAT(column("SELECT count(*) || ' ' || max(sequence) FROM ai_runtime_events"), ElementsAre("7 7"));
}

TEST_F(Turns, ARepeatedRequestReplaysExactlyItsOwnEvents)
{
    turn("before");
    provider->setScript([](Turn& turn) {
        for (int i = 0; i < 995; ++i)
            turn.emit(EventKind::messageDelta, { .Text = "x" });
        turn.answer("Hello");
    });
    auto const first = post("turn", turnBody("long")).body;
    provider->setScript([](Turn& turn) { turn.answer("Later"); });
    turn("after");

    EXPECT_TRUE(post("turn", turnBody("long")).body == first);
    EXPECT_THAT(logged(), HasSubstr(R"(result="replayed")"));
    strandTurn(session, "no events yet", Step::Begun);
    EXPECT_THAT(turn("no events yet"), ElementsAre("done"));
    EXPECT_EQ(provider->calls().size(), 3u);
}

TEST_F(Turns, GoesOnWhenTheClientLeaves)
{
    provider->setScript([&](Turn& turn) {
        client.cancel();
        if (!turn.context.ended())
            turn.answer("Hello");
    });
    turn("t1");
    EXPECT_EQ(turnStatus("t1"), "completed");
}

TEST_F(Turns, EndsAsInterruptedAtItsTimeLimit)
{
    struct Ignore : TurnListener {
        void onBegin() override { }
        void onEvent(EventEnvelope const&) override { }
        void onDone() override { }
    } listener;
    provider->setScript(runUntilCancelled);
    TurnEnvironment const environment { runtime, builderEvents, diagnostics, Context::background(), 200ms };
    auto const request = json::decode<localAIRuntimeTurnRequest>(json::encode(turnBody("t1"))).value();
    ASSERT_TRUE(runTurn(client.context(), environment, { {}, scope }, session.ID, request, listener));
    EXPECT_EQ(turnStatus("t1"), "interrupted");
    EXPECT_EQ(storedEvents(session).back(), "status.changed interrupted");
}

TEST_F(Turns, StaysRunningAtShutdownAndIsResumedAfterTheRestart)
{
    provider->setScript(runUntilCancelled);
    auto cutOff = startTurn("t1");
    EXPECT_TRUE(waitForEvent(running));
    EXPECT_EQ(sessions.runningTurns(), 1);
    sessions.stop();
    EXPECT_THAT(cutOff.get(), ElementsAre(input, running));
    EXPECT_EQ(sessions.runningTurns(), 0);
    EXPECT_EQ(turnStatus("t1"), "running");

    provider->setScript([](Turn& turn) { turn.emit(EventKind::statusChanged, { .Status = "completed" }); });
    Sessions restarted(config, runtime, builderEvents, Context::background(), log, diagnostics);
    restarted.classifyUnfinishedTurns();
    restarted.start();
    EXPECT_TRUE(eventually([&] { return turnStatus("t1") == "completed"; }));
    EXPECT_THAT(
        storedEvents(session), ElementsAre(input, running, "status.changed recovering", "status.changed completed"));
    EXPECT_EQ(provider->requests().back().ResumeCursor, "native-1");
    EXPECT_THAT(log.take(),
        ElementsAre("classified 1 unfinished AI runtime turn(s) for safe recovery",
            "reattaching 1 recoverable AI runtime turn(s)"));
}

TEST_F(Turns, ComposesTheProvidersRequest)
{
    using toolcontext::localBuilderInstruction;
    auto const plain = requestIn(" none ", "",
        { { "PageContext", json::Object { { "RecordID", 3 } } }, { "SkillKeys", json::Array { "a" } },
            { "ToolProfileID", "general" } });
    EXPECT_EQ(plain.Instructions + plain.ToolProfileID, "");
    EXPECT_FALSE(plain.ArtifactRequest);
    EXPECT_EQ(plain.ModelID, "model-a");

    auto const page = requestIn("chat:general", "page", { { "Instructions", "Be brief." }, { "TicketID", 2 } });
    EXPECT_EQ(page.Instructions,
        fmt::format("Zelvik resource context (trusted): page:7\n\n{}\n\nBe brief.",
            toolcontext::localRuntimeToolInstruction("general")));
    EXPECT_EQ(json::encode(page.ArtifactRequest), R"({"ticketId":2})");

    EXPECT_EQ(requestIn("general", "site", {}).Instructions,
        fmt::format("Zelvik resource context (trusted): site:7\n\n{}\n\n", localBuilderInstruction("site")));
    EXPECT_THAT(
        requestIn("", "design-system", {}).Instructions, HasSubstr(std::string(localBuilderInstruction("design"))));
}

TEST_F(Turns, StoresBuilderEventsButDoesNotCountThemAsTheProviders)
{
    builderEvents.registerRoutes(routes);
    auto const postBuilderEvent = [&] {
        http::Request request("POST", "/internal/builder-event",
            json::encode(
                json::Object { { "ConversationID", "42" }, { "Nonce", nonces.managedBuilderToolNonce("42").text },
                    { "Event", "site_updated" }, { "Data", json::Object() } }));
        http::RecordedReply reply;
        routes.serve(request, reply);
        return reply.status();
    };
    requestIn("", "site", {});
    provider->setScript([&](Turn&) { EXPECT_EQ(postBuilderEvent(), 200); });
    EXPECT_THAT(turn("t2"), ElementsAre(input, "tool.completed", failure, "done"));
    EXPECT_THAT(logged(), HasSubstr(R"(stage="empty_event_stream")"));
    EXPECT_EQ(postBuilderEvent(), 204) << "nobody listens after the turn";
}

} // namespace
} // namespace zelvik::sessions
