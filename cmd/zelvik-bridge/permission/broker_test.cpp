#include "permission/broker.h"

#include "base/log.h"
#include "generation/test_frames.h"
#include "net/http_server.h"
#include "testing/environment_variable.h"
#include "testing/test_clock.h"

#include <future>
#include <gmock/gmock.h>
#include <thread>

namespace zelvik::permission {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::SizeIs;

permissionAsk command(std::string text, std::string session = "42", std::string run = "run-1")
{
    return { .SessionKey = std::move(session),
        .GenKey = std::move(run),
        .Posture = "auto",
        .Signals = deriveSignals("Bash", { { "command", std::move(text) } }, "/w/t") };
}

struct PermissionBroker : ::testing::Test {
    ~PermissionBroker() override { owner.cancel(); }

    std::future<permissionDecision> ask(permissionAsk question)
    {
        return std::async(std::launch::async, [this, question = std::move(question)] {
            return broker.request(context, generation, notification, question);
        });
    }

    // Waits until so many requests of the run are held.
    std::vector<pendingPermission> held(std::size_t count = 1, std::string_view run = "run-1")
    {
        while (broker.pendingFor(run).size() < count && context.sleep(1ms)) { }
        return broker.pendingFor(run);
    }

    Context const context = Context::background().withTimeout(30s);
    Cancellation owner { Context::background() };
    Tasks tasks { owner.context(), silentLog() };
    testing::TestClock clock;
    std::shared_ptr<generation::activeGen> const generation
        = std::make_shared<generation::activeGen>("", nullptr, clock);
    std::optional<needsInputNotify> notification;
    permissionBroker broker { [] { return defaultRuleset(); }, tasks, clock };
};

TEST_F(PermissionBroker, AnswersByRuleWithoutAskingAnybody)
{
    auto const client = generation->subscribe();
    EXPECT_EQ(json::encode(broker.request(context, generation, notification, command("ls"))),
        R"({"verdict":"allow","reason":"Common build/test/dev command."})");
    EXPECT_EQ(broker.request(context, generation, notification, command("git push")).Verdict, "deny");
    EXPECT_THAT(testing::takeFrames(client), IsEmpty());
}

TEST_F(PermissionBroker, RemembersAnApprovalForItsSession)
{
    auto const client = generation->subscribe();
    auto first = ask(command("rm -r build"));
    auto const request = held()[0];
    EXPECT_EQ(*client.frames->pop(context).value(),
        "event: permission_request\ndata: "
        R"({"command":"rm -r build","kind":"permission","network":false,)"
        R"("reason":"Unrecognised command; confirm to run it.","reqId":")"
            + request.ReqID
            + R"(","scope":"inside-worktree","signature":"Bash:rm:inside-worktree","tool":"Bash",)"
              R"("type":"permission_request"})"
              "\n\n");
    EXPECT_TRUE(broker.resolve(request.ReqID, { .Verdict = "allow", .Scope = "session" }));
    EXPECT_FALSE(broker.resolve(request.ReqID, { .Verdict = "deny" }));
    EXPECT_EQ(first.get().Verdict, "allow");

    EXPECT_EQ(json::encode(broker.request(context, generation, notification, command("rm x"))),
        R"({"verdict":"allow","scope":"session","reason":"Allowed for this session."})");
    EXPECT_EQ(broker.request(context, generation, notification, command("rm x; git push")).Verdict, "deny");
    auto other = ask(command("rm x", "43"));
    EXPECT_TRUE(broker.resolve(held()[0].ReqID, { .Verdict = "allow", .Scope = "once" }));
    EXPECT_EQ(other.get().Scope, "once");
    auto again = ask(command("rm x", "43"));
    EXPECT_THAT(held(), SizeIs(1));
    broker.cancelGen("run-1");
}

TEST_F(PermissionBroker, PutsEveryQuestionToTheUser)
{
    auto const question = [&] {
        return ask({ .SessionKey = "42",
            .GenKey = "run-1",
            .Kind = "clarification",
            .Question = "Which?",
            .Options = { "a", "b" } });
    };
    auto first = question();
    auto const request = held()[0];
    EXPECT_THAT(request.frame(), ::testing::HasSubstr(R"("options":["a","b"],"question":"Which?","reason":"")"));
    EXPECT_TRUE(broker.resolve(request.ReqID, { .Verdict = "allow", .Scope = "session", .Answer = "a" }));
    EXPECT_EQ(first.get().Answer, "a");
    auto second = question();
    EXPECT_THAT(held(), SizeIs(1));
    broker.cancelGen("run-1");
}

TEST_F(PermissionBroker, DeniesWhatNobodyCanAnswerAnyMore)
{
    auto first = ask(command("rm a"));
    auto second = ask(command("rm b"));
    auto other = ask(command("rm c", "42", "run-2"));
    held(2);
    held(1, "run-2");
    EXPECT_EQ(broker.cancelGen("run-1"), 2u);
    EXPECT_EQ(first.get().Reason + second.get().Reason, "Run stopped.Run stopped.");
    EXPECT_THAT(held(1, "run-2"), SizeIs(1));
    broker.cancelGen("run-2");

    Cancellation agent(context);
    agent.cancel();
    auto const decision = broker.request(agent.context(), nullptr, notification, command("rm a"));
    EXPECT_EQ(decision.Verdict + ": " + decision.Reason, "deny: Run stopped before a decision was made.");
    EXPECT_THAT(broker.pendingFor("run-1"), IsEmpty());
}

// ---- Needs-input notifications

struct NeedsInput : PermissionBroker {
    NeedsInput()
        : server(http::Server::listen(
            0,
            [this](http::Request& request, http::Reply& reply) {
                posts.push(context,
                    fmt::format("{} {} {}", request.headers.get("X-Code-Agent-Needs-Input-Token"),
                        request.headers.get("X-Code-Agent-Tenant"), request.body().value()));
                reply.send(500, ""); // counts as delivered
            },
            silentLog())
                     .value())
        , serving([this] { (void)server->serve(); })
    {
        notification = buildNeedsInputNotify({ .ID = "run-1",
                                                 .NeedsInputURL = fmt::format("http://127.0.0.1:{}/", server->port()),
                                                 .NeedsInputToken = "t" },
            generation);
    }
    ~NeedsInput() override { server->shutdown(0s); }

    Queue<std::string> posts { 10 };
    std::unique_ptr<http::Server> const server;
    std::jthread const serving;
};

TEST_F(NeedsInput, NotifiesTwiceWhileNobodyWatches)
{
    testing::EnvironmentVariable const tenant("AGENT_TENANT", "acme");
    auto answer = ask(command("rm a"));
    auto const id = held()[0].ReqID;
    auto const expected
        = R"(t acme {"command":"rm a","kind":"permission","reason":"Unrecognised command; confirm to run it.","reqId":")"
        + id + R"(","runRef":"run-1","tool":"Bash"})";
    EXPECT_EQ(clock.waitForSleeper(), 25s);
    clock.advance(25s);
    EXPECT_EQ(posts.pop(context).value(), expected);
    EXPECT_EQ(clock.waitForSleeper(), 10min);
    clock.advance(10min);
    EXPECT_EQ(posts.pop(context).value(), expected);
    broker.resolve(id, { .Verdict = "deny" });
    answer.get();
}

TEST_F(NeedsInput, StaysSilentWhenSomebodyWatchesOrHasAnswered)
{
    auto answered = ask(command("rm a"));
    clock.waitForSleeper();
    broker.resolve(held()[0].ReqID, { .Verdict = "allow" });
    answered.get();

    auto const client = generation->subscribe();
    auto watched = ask(command("rm b"));
    held();
    clock.waitForSleeper();
    clock.advance(25s);
    broker.cancelGen("run-1");
    watched.get();
    EXPECT_THAT(tasks.join(20s), IsEmpty()) << "neither watch goes on";
    EXPECT_FALSE(posts.tryPop());
    EXPECT_FALSE(buildNeedsInputNotify({ .ID = "run-1", .NeedsInputURL = "http://x" }, generation));
}

} // namespace
} // namespace zelvik::permission
