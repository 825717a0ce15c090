// Turns on a local model through the real daemon, when things go wrong around them.

#include "core/cache_schema.h"
#include "test_runtime_program.h"

namespace zelvik {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;

class LocalModelProgram : public testing::RuntimeProgram {
protected:
    // Starts a signed-in daemon and admits a session. The model's first answer has these steps.
    void begin(std::vector<testing::ModelStep> firstAnswer)
    {
        model.emplace(data / "models/chat.gguf", testing::ModelScript { .responses = { { std::move(firstAnswer) } } });
        startDaemon();
        signIn();
        admit("local-desktop");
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

    std::optional<testing::FakeModel> model;
};

TEST_F(LocalModelProgram, AKillInMidTurnLosesNothingThatTheClientSaw)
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

TEST_F(LocalModelProgram, AShutdownInMidTurnLeavesItForTheNextStart)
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

TEST_F(LocalModelProgram, ASecondDaemonLeavesTheTurnsOfTheFirstAlone)
{
    begin(pausingAnswer());
    std::optional<testing::Daemon> second;
    auto const seen = turn("shared", 3, [&] {
        second.emplace(command({ "--mode", "daemon" }));
        EXPECT_EQ(second->send("GET", "/health").status, 200) << "it has started everything by now";
        EXPECT_EQ(turnStatus("shared"), "running");
        release();
        return true;
    });
    EXPECT_EQ(turnStatus("shared"), "completed");
    EXPECT_THAT(testing::outline(seen), ::testing::Contains("message.completed Descale it."));
    second->process().terminate();
    second->waitForExit();
}

TEST_F(LocalModelProgram, ATurnGoesOnWhenItsClientLeaves)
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

TEST_F(LocalModelProgram, ATurnWaitsWhileAnotherProcessHoldsTheDatabase)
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

TEST_F(LocalModelProgram, SurvivesDeeplyNestedBodies)
{
    begin({ { .content = std::string(testing::defaultModelAnswer) } });
    for (std::string const prefix : { "", R"({"Attachments":)", R"({"Unknown":)" }) {
        auto const body = prefix + std::string((512 << 10) - prefix.size(), '[');
        EXPECT_EQ(send("POST", "/ai-runtime/session/", body).value().status, 400);
        EXPECT_EQ(send("POST", sessionPath("turn"), body).value().status, 400);
    }
    expectNextTurnWorks();
}

TEST_F(LocalModelProgram, ADamagedLedgerKeyStopsTheStartAndIsKept)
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
