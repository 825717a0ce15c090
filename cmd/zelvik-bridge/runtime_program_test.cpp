// Turns on a local model through the real daemon, when things go wrong around them.

#include "core/cache_schema.h"
#include "runtime/ledger_records.h"
#include "test_program.h"
#include "testing/cloud.h"
#include "testing/fake_adapter.h"
#include "testing/fake_model.h"

namespace zelvik {
namespace {

using namespace std::chrono_literals;
using airuntimeprotocol::EventEnvelope;
using ::testing::ElementsAre;

class RuntimeProgram : public testing::Program {
protected:
    using Events = std::vector<EventEnvelope>;

    // Starts a signed-in daemon and admits a session. The model's first answer has these steps.
    void begin(std::vector<testing::ModelStep> firstAnswer)
    {
        model.emplace(data / "models/chat.gguf", testing::ModelScript { .responses = { { std::move(firstAnswer) } } });
        startDaemon();
        send("POST", "/auth",
            json::encode(json::Object {
                { "api_base", cloud.base() }, { "access_token", cloud.token }, { "tenant_id", 1 }, { "user_id", 1 } }))
            .value();
        auto const admitted = send("POST", "/ai-runtime/session/",
            R"({"ClientRequestID": "c1", "Feature": "chat", "Surface": "test", "ProviderInstanceID": "local-desktop"})");
        session = json::decode<runtime::localAIRuntimeAdmission>(admitted.value().body).value();
        ASSERT_NE(session.ID, "") << admitted->body;
    }

    void startDaemon()
    {
        auto start = command({ "--mode", "daemon" });
        start.environment.insert(start.environment.end(),
            { "LLAMA_DIR=" + testing::fakeEnginesFolder().string(), "ZELVIK_AI_RUNTIME_GENERATION=" });
        daemon.emplace(start);
    }

    Result<http::ClientResponse> send(std::string method, std::string const& path, std::string body = {},
        std::function<Result<>(std::string_view)> onBody = {}) const
    {
        http::ClientRequest request { .method = std::move(method),
            .url = daemon->url() + path,
            .body = std::move(body),
            .onBody = std::move(onBody) };
        request.headers.set("Origin", "zelvik-app://localhost");
        return http::send(Context::background().withTimeout(40s), request);
    }

    std::string sessionPath(std::string_view operation) const
    {
        return fmt::format("/ai-runtime/session/{}/{}", session.ID, operation);
    }

    // Returns the events that the client got. Once it has `count` of them, `then` is called; it returns false to leave.
    Events turn(std::string const& requestId, std::size_t count = 0, std::function<bool()> const& then = {}) const
    {
        Events seen;
        std::string pending;
        json::Object const body { { "SegmentID", session.SegmentID }, { "RequestID", requestId }, { "Profile", "chat" },
            { "Operation", "respond" }, { "Input", "Hi" } };
        (void)send("POST", sessionPath("turn"), json::encode(body), [&](std::string_view piece) -> Result<> {
            constexpr std::string_view prefix = "event: runtime\ndata: ";
            pending += piece;
            for (std::size_t end; (end = pending.find("\n\n")) != pending.npos; pending.erase(0, end + 2)) {
                if (!pending.starts_with(prefix))
                    continue;
                seen.push_back(TRY(json::decodeFirst<EventEnvelope>(std::string_view(pending).substr(prefix.size()))));
                if (seen.size() == count && !then())
                    return fail("the client leaves");
            }
            return {};
        });
        return seen;
    }

    Events replay() const
    {
        Events events;
        while (true) {
            auto const response = send("GET", sessionPath(fmt::format("event?limit=500&after={}", events.size())));
            auto const page = json::decode<Events>(response.value().body).value();
            if (page.empty())
                return events;
            events.insert(events.end(), page.begin(), page.end());
        }
    }

    std::string turnStatus(std::string_view requestId) const
    {
        auto const db = OpenDB(data / "cache.db").value();
        auto rows
            = db->read(Context::background(), "SELECT status FROM ai_runtime_turns WHERE request_id = ?", requestId)
                  .value();
        return rows.next().value() ? std::string(rows.text(0)) : "";
    }

    void expectLedgerIsWhole(Events const& seen) const
    {
        auto const stored = replay();
        ASSERT_GE(stored.size(), seen.size());
        for (std::size_t i = 0; i < stored.size(); ++i)
            ASSERT_EQ(stored[i].Sequence, i + 1);
        for (std::size_t i = 0; i < seen.size(); ++i)
            ASSERT_EQ(json::encode(stored[i]), json::encode(seen[i]));
    }

    void expectNextTurnWorks() const
    {
        EXPECT_THAT(testing::outline(turn("next")),
            ::testing::Contains(fmt::format("message.completed {}", testing::defaultModelAnswer)));
        EXPECT_EQ(turnStatus("next"), "completed");
    }

    // An answer that stops after its first word, the turn's third event, until release() is called.
    std::vector<testing::ModelStep> pausingAnswer() const
    {
        return { { .content = "Descale" }, { .waitForFile = home / "go", .content = " it." } };
    }
    void release() const { replaceFile(home / "go", "", Access::Private).value(); }

    testing::Cloud cloud;
    std::optional<testing::FakeModel> model;
    std::optional<testing::Daemon> daemon;
    runtime::localAIRuntimeAdmission session;
};

TEST_F(RuntimeProgram, AKillInMidTurnLosesNothingThatTheClientSaw)
{
    begin({ { .content = "word ", .repeat = 20'000 }, { .hang = true } });
    auto const seen = turn("killed", 600, [&] {
        daemon->process().kill();
        return true;
    });
    ASSERT_GE(seen.size(), 600u);
    daemon->waitForExit();

    startDaemon();
    expectLedgerIsWhole(seen);
    EXPECT_EQ(turnStatus("killed"), "outcome_unknown"); // a local model has no session to resume
    EXPECT_EQ(json::encode(turn("killed")), json::encode(replay()));
    expectNextTurnWorks();
}

TEST_F(RuntimeProgram, AShutdownInMidTurnLeavesItForTheNextStart)
{
    begin(pausingAnswer());
    http::Headers token;
    token.set("Authorization", "Bearer " + config().shutdown_token);
    auto const seen
        = turn("stopped", 3, [&] { return daemon->send("POST", "/internal/shutdown", {}, token).status == 202; });
    EXPECT_EQ(daemon->waitForExit(), 0);
    EXPECT_THAT(
        testing::outline(seen), ElementsAre("message.completed Hi", "status.changed running", "message.delta Descale"));
    EXPECT_EQ(turnStatus("stopped"), "running");
}

TEST_F(RuntimeProgram, ATurnGoesOnWhenItsClientLeaves)
{
    begin(pausingAnswer());
    auto const seen = turn("left", 3, [] { return false; });
    EXPECT_EQ(turnStatus("left"), "running");
    release();
    auto const context = Context::background().withTimeout(30s);
    while (turnStatus("left") == "running" && context.sleep(10ms)) { }

    EXPECT_EQ(turnStatus("left"), "completed");
    EXPECT_THAT(testing::outline(replay()), ::testing::Contains("message.completed Descale it."));
    expectLedgerIsWhole(seen);
    expectNextTurnWorks();
}

TEST_F(RuntimeProgram, ATurnWaitsWhileAnotherProcessHoldsTheDatabase)
{
    begin(pausingAnswer());
    auto const db = OpenDB(data / "cache.db").value();
    auto const seen = turn("blocked", 3, [&] {
        auto const held = db->write(Context::background(), [&](sqlite::Connection&) -> Result<> {
            release();
            (void)Context::background().sleep(500ms);
            EXPECT_EQ(replay().size(), 3u) << "reading goes on, and nothing is shown that isn't stored";
            return {};
        });
        return held.has_value();
    });
    EXPECT_EQ(turnStatus("blocked"), "completed");
    EXPECT_THAT(testing::outline(seen), ::testing::Contains("message.completed Descale it."));
    expectLedgerIsWhole(seen);
}

TEST_F(RuntimeProgram, SurvivesDeeplyNestedBodies)
{
    begin({ { .content = std::string(testing::defaultModelAnswer) } });
    for (std::string const prefix : { "", R"({"Attachments":)", R"({"Unknown":)" }) {
        auto const body = prefix + std::string((512 << 10) - prefix.size(), '[');
        EXPECT_EQ(send("POST", "/ai-runtime/session/", body).value().status, 400);
        EXPECT_EQ(send("POST", sessionPath("turn"), body).value().status, 400);
    }
    expectNextTurnWorks();
}

TEST_F(RuntimeProgram, ADamagedLedgerKeyStopsTheStartAndIsKept)
{
    ASSERT_TRUE(makeFolder(data, Access::Private));
    ASSERT_TRUE(replaceFile(data / "ai-runtime.key", "short", Access::Private));
    auto const start = runToEnd({});
    EXPECT_EQ(start.exit.status, 1);
    EXPECT_THAT(start.err, ::testing::EndsWith("local AI runtime key: local AI runtime key has an invalid length\n"));
    EXPECT_EQ(readFile(data / "ai-runtime.key").value(), "short");
}

} // namespace
} // namespace zelvik
