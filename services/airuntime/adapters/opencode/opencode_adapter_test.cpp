#include "services/airuntime/adapters/opencode/opencode_adapter.h"

#include "base/log.h"
#include "testing/error_text.h"
#include "testing/fake_adapter.h"
#include "testing/fake_opencode.h"

#include <gmock/gmock.h>

namespace zelvik::airuntime::opencode {
namespace {

using namespace airuntimeprotocol;
using namespace std::chrono_literals;
using ::testing::Contains;
using ::testing::ElementsAre;
using testing::errorText;
using testing::FakeOpencode;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using testing::outline;
using testing::readAllEvents;
using Turn = FakeOpencode::Turn;

struct FakeLifecycle : ServerLifecycle {
    Result<ServerInfo> Ensure(Context const&) override
    {
        if (baseURL.empty())
            return fail("secret cause");
        return ServerInfo { baseURL, "1.17.19" };
    }
    std::string baseURL;
};

struct OpencodeAdapterTest : ::testing::Test {
    OpencodeAdapterTest()
    {
        lifecycle->baseURL = server.url() + "/";
        request.WorkingDirectory = "/home/me/repo";
    }
    ~OpencodeAdapterTest() override { owner.cancel(); }

    std::shared_ptr<Adapter> make() { return New(config, tasks, systemClock()).value(); }

    // Waits for the next event of a kind.
    static EventData next(SessionHandle& handle, std::string_view kind)
    {
        auto const limit = Context::background().withTimeout(30s);
        while (auto event = handle.Events.next(limit)) {
            if (event->Kind == kind)
                return event->Data;
        }
        ADD_FAILURE() << "the turn ended without " << kind;
        return {};
    }

    int callsTo(std::string_view part) const
    {
        return int(std::ranges::count_if(server.calls(), [&](auto const& call) { return call.contains(part); }));
    }

    Context const context = Context::background();
    FakeOpencode server;
    std::shared_ptr<FakeLifecycle> const lifecycle = std::make_shared<FakeLifecycle>();
    Config config { "opencode-desktop", "OpenCode", "desktop:local", "desktop", "/workspace", lifecycle, {}, {} };
    ExecutionRequest request = testing::sampleExecutionRequest();
    Cancellation owner { context };
    Tasks tasks { owner.context(), silentLog() };
};

TEST_F(OpencodeAdapterTest, RefusesAnIncompleteConfiguration)
{
    config.Location = "moon";
    EXPECT_EQ(errorText(New(config, tasks, systemClock())), "OpenCode adapter runner location is unsupported");
    config.Server = nullptr;
    EXPECT_EQ(errorText(New(config, tasks, systemClock())), "OpenCode adapter configuration is incomplete");
}

TEST_F(OpencodeAdapterTest, DescribesTheServerAndItsModels)
{
    auto const describe = [&] {
        auto const instance = make()->Describe(context).value();
        EXPECT_TRUE(instance.Validate());
        return fmt::format("{} {} {} {}", instance.Health.State, instance.Health.Version, instance.Models.size(),
            instance.Health.Message);
    };
    EXPECT_EQ(describe(), "ready 1.17.19 1 ");
    server.setFailure("/config/providers", 500);
    EXPECT_EQ(describe(), "degraded 1.17.19 0 OpenCode model discovery is unavailable");
    lifecycle->baseURL.clear();
    EXPECT_EQ(describe(), "unavailable  0 OpenCode is unavailable");
    EXPECT_EQ(errorText(make()->Start(context, request)), "OpenCode is unavailable");
}

TEST_F(OpencodeAdapterTest, TranslatesAWholeTurn)
{
    server.setScript([](Turn& turn) {
        turn.think("not for the reader");
        turn.runSubAgent([](Turn& child) { child.say("not for the reader"); });
        turn.say("See /home/me/repo/a.txt, token=abc");
    });
    request.Instructions = "Be brief.";
    request.ModelID = "router/maker/model";
    auto handle = make()->Start(context, request).value();
    auto const events = readAllEvents(handle.Events);
    EXPECT_THAT(outline(events),
        ElementsAre("status.changed running", "progress.updated", "message.delta See ", "message.delta a.txt, ",
            "message.delta token=[redacted]", "progress.updated", "usage.updated",
            "message.completed See a.txt, token=[redacted]", "usage.updated", "status.changed completed"));
    auto const usage = *events[6].Data.Usage;
    EXPECT_THAT(json::encode(usage),
        R"({"inputTokens":10,"outputTokens":5,"cachedTokens":3,"costMicros":12300,"currency":"USD"})");
    EXPECT_THAT(server.calls(),
        Contains(HasSubstr(R"({"model":{"modelID":"maker/model","providerID":"router"},)"
                           R"("parts":[{"text":"Be brief.\n\nHi","type":"text"}]})")));

    // The next turn goes on in the same session, with other event ids.
    request.ResumeCursor = handle.NativeSessionRef;
    auto second = make()->Resume(context, request).value();
    EXPECT_NE(readAllEvents(second.Events).front().EventID, events.front().EventID);
    EXPECT_EQ(second.NativeSessionRef, handle.NativeSessionRef);
    EXPECT_EQ(callsTo("POST /session?"), 1);
}

TEST_F(OpencodeAdapterTest, ShowsTheWholeCommandAndReportsItsToolOnce)
{
    server.setScript([](Turn& turn) { turn.say(turn.runCommand("echo hi > /etc/passwd")); });
    auto const adapter = make();
    auto handle = adapter->Start(context, request).value();
    auto const tool = next(handle, "tool.started").Tool.value();
    EXPECT_EQ(tool.Command, "echo hi > local path");
    auto const approval = next(handle, "approval.requested").Approval.value();
    EXPECT_EQ(approval.Action, "bash");
    EXPECT_EQ(approval.Command, "echo hi > /etc/passwd");
    EXPECT_EQ(approval.WorkingDirectory, "Managed workspace / repo");

    auto const resolve = [&](std::string_view segment, std::string const& id, std::string const& decision) {
        return errorText(adapter->ResolveApproval(context, segment, { id, decision, "once" }));
    };
    EXPECT_EQ(resolve("other", approval.RequestID, "allow"), "OpenCode request is not pending for this session");
    EXPECT_EQ(resolve("segment-1", "per_x", "allow"), "OpenCode request is not pending for this session");
    EXPECT_EQ(resolve("segment-1", approval.RequestID, "maybe"), "OpenCode approval decision is unsupported");
    EXPECT_EQ(errorText(adapter->ResolveQuestion(context, "segment-1", { approval.RequestID, "Yes" })),
        "OpenCode request is not pending for this session");
    EXPECT_EQ(resolve("segment-1", approval.RequestID, " ALLOW "), "");
    EXPECT_EQ(resolve("segment-1", approval.RequestID, "allow"), "OpenCode request is not pending for this session");

    auto const rest = readAllEvents(handle.Events);
    EXPECT_THAT(outline(rest), Not(Contains("tool.started")));
    auto const completed = std::ranges::find(rest, "tool.completed", &EventEnvelope::Kind);
    ASSERT_NE(completed, rest.end());
    EXPECT_EQ(completed->Data.Tool->CallID, tool.CallID);
    EXPECT_EQ(completed->Data.Tool->Result, "output of echo hi > local path");
}

TEST_F(OpencodeAdapterTest, AsksForASubAgentAndAcceptsARefusal)
{
    server.setScript([](Turn& turn) {
        std::string answer;
        turn.runSubAgent([&](Turn& child) { answer = child.runCommand("rm x"); });
        turn.say(answer);
    });
    auto const adapter = make();
    auto handle = adapter->Start(context, request).value();
    auto const approval = next(handle, "approval.requested").Approval.value();
    EXPECT_TRUE(adapter->ResolveApproval(context, "segment-1", { approval.RequestID, "deny" }));
    EXPECT_EQ(next(handle, "message.completed").Text, "reject");
}

// "always" would make OpenCode allow the same in every other conversation about the folder.
TEST_F(OpencodeAdapterTest, KeepsAnApprovalForTheSessionInThatSession)
{
    server.setScript([](Turn& turn) { turn.say(turn.runCommand("make test") + turn.runCommand("make install")); });
    auto const adapter = make();
    auto first = adapter->Start(context, request).value();
    auto const approval = next(first, "approval.requested").Approval.value();
    EXPECT_TRUE(adapter->ResolveApproval(context, "segment-1", { approval.RequestID, "allow", "session" }));
    EXPECT_EQ(next(first, "message.completed").Text, "onceonce");
    (void)readAllEvents(first.Events);

    auto other = adapter->Start(context, request).value();
    next(other, "approval.requested");
    EXPECT_TRUE(adapter->Stop(context, "segment-1"));
    (void)readAllEvents(other.Events);

    request.ResumeCursor = first.NativeSessionRef;
    auto resumed = adapter->Resume(context, request).value();
    EXPECT_THAT(outline(readAllEvents(resumed.Events)), Contains("message.completed onceonce"));
}

TEST_F(OpencodeAdapterTest, AnswersPermissionsByThePosture)
{
    server.setScript([](Turn& turn) { turn.say(turn.runCommand("make")); });
    struct Case {
        char const* posture;
        char const* access;
        bool asks;
    };
    for (auto const& [posture, access, asks] : {
             Case { "ask", "", true },
             Case { "auto-accept-edits", "", true },
             Case { "auto", "read-only", true },
             Case { "auto", "workspace-write", false },
             Case { "auto-outward", "", false },
         }) {
        request.PermissionPosture = posture;
        request.WorkspaceAccess = access;
        auto const adapter = make();
        auto handle = adapter->Start(context, request).value();
        if (asks) {
            next(handle, "approval.requested");
            EXPECT_TRUE(adapter->Stop(context, "segment-1"));
        }
        auto const rest = outline(readAllEvents(handle.Events));
        EXPECT_THAT(rest, Not(Contains("approval.requested"))) << posture;
        EXPECT_EQ(rest.back(), asks ? "status.changed cancelled" : "status.changed completed") << posture;
    }
}

TEST_F(OpencodeAdapterTest, PassesQuestionsOn)
{
    server.setScript([](Turn& turn) { turn.say(turn.ask("Which one?", { " ", "Yes" })); });
    auto const adapter = make();
    auto handle = adapter->Start(context, request).value();
    auto const question = next(handle, "question.requested").Question.value();
    EXPECT_EQ(question.Prompt, "Which one?");
    ASSERT_EQ(question.Options.size(), 1);
    EXPECT_EQ(question.Options[0].ID, "option-2");
    auto const resolve = [&](char const* answer) {
        return errorText(adapter->ResolveQuestion(context, "segment-1", { question.RequestID, answer }));
    };
    EXPECT_EQ(resolve(" "), "OpenCode question answer is required");
    EXPECT_EQ(resolve("Yes"), "");
    EXPECT_EQ(next(handle, "message.completed").Text, "Yes");
}

TEST_F(OpencodeAdapterTest, SteersARunningTurn)
{
    server.setScript([](Turn& turn) { turn.say(turn.nextSteering().value_or("")); });
    auto const adapter = make();
    EXPECT_EQ(errorText(adapter->Steer(context, "segment-1", "")), "OpenCode session is not active");
    auto handle = adapter->Start(context, request).value();
    EXPECT_EQ(errorText(adapter->Steer(context, "segment-1", " ")), "OpenCode steer message is required");
    EXPECT_TRUE(adapter->Steer(context, "segment-1", "Faster"));
    EXPECT_EQ(next(handle, "message.completed").Text, "Faster");
}

TEST_F(OpencodeAdapterTest, StopsTheAgentHoweverTheTurnIsEnded)
{
    server.setScript([](Turn& turn) {
        turn.say("Working");
        (void)turn.nextSteering();
    });
    auto const adapter = make();
    EXPECT_EQ(errorText(adapter->Interrupt(context, "segment-1")), "OpenCode session is not active");
    EXPECT_TRUE(adapter->Stop(context, "segment-1"));

    Cancellation caller(context);
    std::vector<std::function<void()>> const waysToEnd {
        [&] { EXPECT_TRUE(adapter->Interrupt(context, "segment-1")); },
        [&] { EXPECT_TRUE(adapter->Stop(context, "segment-1")); },
        [&] { caller.cancel(); },
        [&] { owner.cancel(); },
    };
    for (auto const& end : waysToEnd) {
        auto handle = adapter->Start(caller.context(), request).value();
        next(handle, "message.delta");
        int const aborts = callsTo("/abort");
        end();
        auto const rest = outline(readAllEvents(handle.Events));
        EXPECT_EQ(rest.back(), "status.changed cancelled");
        EXPECT_THAT(rest, Not(Contains("error opencode")));
        EXPECT_GT(callsTo("/abort"), aborts);
        if (caller.context().ended())
            break;
    }
}

TEST_F(OpencodeAdapterTest, EndsTheOldTurnOfASegmentBeforeANewOneStarts)
{
    server.setScript([](Turn& turn) { turn.say(turn.nextSteering().value_or("")); });
    auto const adapter = make();
    auto first = adapter->Start(context, request).value();
    next(first, "progress.updated");
    request.ResumeCursor = first.NativeSessionRef;
    auto second = adapter->Resume(context, request).value();
    EXPECT_EQ(outline(readAllEvents(first.Events)).back(), "status.changed cancelled");
    next(second, "progress.updated");
    EXPECT_TRUE(adapter->Steer(context, "segment-1", "Still here"));
    EXPECT_EQ(next(second, "message.completed").Text, "Still here");
}

TEST_F(OpencodeAdapterTest, FailsOnceAndSaysNothingOfTheCause)
{
    auto const run = [&] {
        auto const adapter = make();
        auto handle
            = (request.ResumeCursor.empty() ? adapter->Start(context, request) : adapter->Resume(context, request))
                  .value();
        auto events = readAllEvents(handle.Events);
        EXPECT_THAT(json::encode(events), Not(HasSubstr("sk-secret")));
        EXPECT_GE(events.size(), 3);
        EXPECT_EQ(outline(events).back(), "status.changed failed");
        EXPECT_EQ(std::ranges::count(events, "error", &EventEnvelope::Kind), 1);
        return events[events.size() - 2].Data.Message;
    };
    server.setScript([](Turn& turn) { turn.fail("APIError"); });
    EXPECT_EQ(run(), "OpenCode provider reported an error");
    server.setScript([](Turn& turn) { turn.fail("MessageAbortedError"); }); // aborted by somebody else
    EXPECT_EQ(run(), "OpenCode provider reported an error");
    request.ResumeCursor = "ses_unknown";
    EXPECT_EQ(run(), "OpenCode request failed (HTTP 404)");
}

// OpenCode reports a conversation that has become too long as an error, shortens it and goes on.
TEST_F(OpencodeAdapterTest, GoesOnAfterAnErrorThatOpencodeRecoversFrom)
{
    server.setScript([&](Turn& turn) {
        server.send("session.error", json::Object { { "sessionID", turn.session } });
        json::Object const summary { { "id", "msg_s" }, { "sessionID", turn.session }, { "summary", true } };
        server.send("message.updated", json::Object { { "info", summary } });
        server.send("message.part.delta",
            json::Object { { "sessionID", turn.session }, { "messageID", "msg_s" }, { "field", "text" },
                { "delta", "The user wants" } });
        turn.say("Hi");
    });
    auto handle = make()->Start(context, request).value();
    auto const events = outline(readAllEvents(handle.Events));
    EXPECT_THAT(events, Not(Contains(HasSubstr("wants"))));
    EXPECT_THAT(events, Not(Contains("error opencode")));
    EXPECT_EQ(events.back(), "status.changed completed");
}

TEST_F(OpencodeAdapterTest, OffersTheMCPServerForOneTurnOnly)
{
    std::atomic<int> cleanUps = 0;
    std::string program = "/bridge";
    config.MCP = [&](Context const&, ExecutionRequest const&) {
        return MCPSetup { { "zelvik-1", { program } }, [&] { ++cleanUps; } };
    };
    auto handle = make()->Start(context, request).value();
    (void)readAllEvents(handle.Events);
    EXPECT_EQ(callsTo("POST /mcp/zelvik-1/disconnect"), 1);
    EXPECT_EQ(cleanUps, 1);

    EXPECT_EQ(errorText(make()->Resume(context, request)), "OpenCode resume requires a native session reference");
    EXPECT_EQ(callsTo("POST /mcp/zelvik-1/disconnect"), 2);
    EXPECT_EQ(cleanUps, 2);

    program = "/bin/false";
    EXPECT_EQ(errorText(make()->Start(context, request)), "OpenCode request failed");
    EXPECT_EQ(cleanUps, 3);
}

TEST_F(OpencodeAdapterTest, SendsAttachmentsOnlyInTheirOwnEncoding)
{
    request.Attachments = { { .ID = "file-1", .Kind = "image", .ContentType = "image/png" } };
    EXPECT_EQ(errorText(make()->Start(context, request)), "attachment 0: provider does not support image input");
    std::string url = "data:image/jpeg;base64,AA==";
    config.Attachments = [&](Context const&, AttachmentRef const&) {
        return ResolvedAttachment { "image/png", "a.png", url };
    };
    auto refused = make()->Start(context, request).value();
    EXPECT_EQ(next(refused, "error").Message, "OpenCode attachment encoding is invalid");
    EXPECT_EQ(callsTo("/message"), 0);
    url = "data:image/png;base64,AA==";
    auto accepted = make()->Start(context, request).value();
    EXPECT_EQ(outline(readAllEvents(accepted.Events)).back(), "status.changed completed");
    EXPECT_EQ(callsTo(url), 1);
}

} // namespace
} // namespace zelvik::airuntime::opencode
