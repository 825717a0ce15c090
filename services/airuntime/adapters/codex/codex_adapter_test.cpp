#include "services/airuntime/adapters/codex/codex_adapter.h"

#include "base/log.h"
#include "base/text.h"
#include "services/airuntime/rpc_process.h"
#include "testing/error_text.h"
#include "testing/fake_adapter.h"
#include "testing/fake_codex/fake_codex.h"
#include "testing/temporary_home.h"
#include "testing/test_clock.h"

#include <future>
#include <gmock/gmock.h>

namespace zelvik::airuntime::codex {
namespace {

using namespace airuntimeprotocol;
using namespace std::chrono_literals;
using json::Object;
using testing::CodexScript;
using testing::CodexStep;
using ::testing::ElementsAre;
using testing::errorText;
using testing::FakeCodex;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using testing::outline;
using testing::readAllEvents;

ProviderInstance codexInstance()
{
    auto instance = testing::sampleProviderInstance("codex-desktop");
    instance.Provider = "codex";
    instance.Capabilities.ImageInput = true;
    instance.Models.clear();
    return instance;
}

ExecutionRequest codexRequest(std::string segmentId = "segment-1")
{
    auto request = testing::sampleExecutionRequest();
    request.SegmentID = std::move(segmentId);
    request.PermissionPosture = "auto";
    return request;
}

struct CodexAdapterTest : ::testing::Test {
    ~CodexAdapterTest() override { lifetime.cancel(); }

    void start(CodexScript const& script)
    {
        tool.emplace(home / "bin", script);
        Command const command { .program = tool->program(),
            .arguments = { "app-server" },
            .environment = { "PATH=/usr/bin:/bin" },
            .inheritEnvironment = false };
        config.Transport = startManagedRPCProcess(command, nullptr).value();
        adapter = New(std::move(config), lifetime.context(), clock, silentLog()).value();
    }

    SessionHandle run(ExecutionRequest const& request)
    {
        auto handle = adapter->Start(context, request);
        EXPECT_TRUE(handle) << errorText(handle);
        return *std::move(handle);
    }

    std::vector<EventEnvelope> runToEnd(ExecutionRequest const& request)
    {
        auto handle = run(request);
        return readAllEvents(handle.Events);
    }

    std::vector<EventEnvelope> eventsOf(std::vector<CodexStep> steps)
    {
        start({ .turns = { { .steps = std::move(steps) } } });
        return runToEnd(codexRequest());
    }

    std::vector<std::string> methods() const
    {
        std::vector<std::string> all;
        for (auto const& message : tool->messages())
            all.push_back(message.method);
        return all;
    }

    json::Value lastParams(std::string_view method) const { return tool->messages(method).back().params; }

    // The next event of this kind.
    static EventData next(SessionHandle& handle, std::string_view kind)
    {
        while (auto event = handle.Events.next(Context::background().withTimeout(20s))) {
            if (event->Kind == kind)
                return event->Data;
        }
        ADD_FAILURE() << "no event " << kind;
        return {};
    }

    void createFile(Path const& name) const { ASSERT_TRUE(zelvik::createFile(home / name, "", Access::Private)); }

    Context const context = Context::background().withTimeout(40s);
    Cancellation lifetime { Context::background() };
    testing::TemporaryHome home;
    testing::TestClock clock;
    std::optional<FakeCodex> tool;
    Config config { .Instance = codexInstance(), .WorkingDirectory = "/managed" };
    std::shared_ptr<Adapter> adapter;
};

TEST_F(CodexAdapterTest, RefusesAConfigurationItCannotServe)
{
    auto const error = [&] { return errorText(New(std::move(config), lifetime.context(), clock, silentLog())); };
    EXPECT_EQ(error(), "Codex transport is required");
    auto const command = Command { .program = "cat" };
    config = { .Instance = codexInstance(), .Transport = startManagedRPCProcess(command, nullptr).value() };
    EXPECT_EQ(error(), "Codex managed working directory is required");
    config = { .Instance = codexInstance(), .Transport = startManagedRPCProcess(command, nullptr).value() };
    config.Instance.Provider = "openai";
    EXPECT_EQ(error(), "Codex adapter requires a Codex provider instance");
}

TEST_F(CodexAdapterTest, DescribesItsModels)
{
    start({ .models = *json::decode(R"([
        {"id":" ","model":"big","displayName":"Big","inputModalities":["text","image"],"defaultReasoningEffort":"low",
         "supportedReasoningEfforts":[{"reasoningEffort":"low"},{"reasoningEffort":" "},{"reasoningEffort":"high"}],
         "serviceTiers":[{"id":"priority","name":"Priority"}]},
        {"id":"small"}, {"displayName":"Nameless"}])")
                           ->array() });
    auto const instance = adapter->Describe(context).value();
    ASSERT_EQ(instance.Models.size(), 2u);
    EXPECT_EQ(json::encode(instance.Models[0]),
        R"({"id":"big","label":"Big","reasoningEfforts":["low","high"],"speedTiers":["fast"],)"
        R"("defaultReasoningEffort":"low","controls":[{"id":"reasoningEffort","label":"Effort","options":)"
        R"([{"id":"low","label":"low"},{"id":"high","label":"high"}],"default":"low"},)"
        R"({"id":"serviceTier","label":"Speed","options":[{"id":"fast","label":"fast"}]}]})");
    EXPECT_EQ(json::encode(instance.Models[1]), R"({"id":"small","label":"small"})");
    EXPECT_TRUE(instance.Catalogue->Known);
    EXPECT_EQ(instance.Health.CheckedAt, clock.now());

    auto request = codexRequest();
    request.ModelID = "gone";
    EXPECT_EQ(
        errorText(adapter->Start(context, request)), "selected model is no longer available; choose a replacement");
    EXPECT_THAT(methods(), ElementsAre("initialize", "initialized", "model/list"));
}

TEST_F(CodexAdapterTest, RefusesANewerProtocolForGood)
{
    start({ .protocolVersion = "v2.1" });
    for (int attempt = 0; attempt < 2; ++attempt)
        EXPECT_EQ(
            errorText(adapter->Describe(context)), "Codex app-server protocol v2.1 is newer than supported major 1");
    EXPECT_THAT(methods(), ElementsAre("initialize"));
}

TEST_F(CodexAdapterTest, RunsATurnAndResumesItsThread)
{
    int cleanUps = 0;
    config.ThreadSettings = [&](auto const&...) -> Result<ThreadConfig> {
        return ThreadConfig { { { "mcp_servers", Object() } }, [&] { ++cleanUps; } };
    };
    start({});
    auto request = codexRequest();
    request.Instructions = "Be brief.";
    auto first = run(request);
    auto const events = readAllEvents(first.Events);
    EXPECT_THAT(outline(events),
        ElementsAre("status.changed running", "message.delta Hello ", "message.delta from ", "message.delta Codex",
            "message.completed Hello from Codex", "status.changed completed"));
    EXPECT_EQ(cleanUps, 1);
    EXPECT_EQ(json::encode(lastParams("thread/start")),
        R"({"approvalPolicy":"on-request","approvalsReviewer":"user","config":{"mcp_servers":{}},"cwd":"/managed",)"
        R"("sandbox":"workspace-write","serviceName":"zelvik"})");
    EXPECT_EQ(json::encode(lastParams("turn/start")),
        fmt::format(R"({{"approvalPolicy":"on-request","input":[{{"text":"Be brief.\n\nUser request:\nHi",)"
                    R"("type":"text"}}],"sandboxPolicy":{{"type":"workspaceWrite"}},"serviceTier":null,)"
                    R"("threadId":"{}"}})",
            first.NativeSessionRef));

    // A loaded thread would keep the MCP servers of its last turn.
    request.ResumeCursor = first.NativeSessionRef;
    auto second = adapter->Resume(context, request).value();
    EXPECT_EQ(second.NativeSessionRef, first.NativeSessionRef);
    auto const resumed = readAllEvents(second.Events);
    EXPECT_EQ(outline(resumed), outline(events));
    EXPECT_NE(resumed[0].EventID, events[0].EventID);
    EXPECT_THAT(methods(),
        ElementsAre("initialize", "initialized", "thread/start", "turn/start", "thread/unsubscribe", "thread/resume",
            "turn/start"));

    request.ResumeCursor = "lost";
    EXPECT_EQ(errorText(adapter->Resume(context, request)), "provider RPC -32600: no rollout found for thread id lost");
    EXPECT_EQ(cleanUps, 3);
    request.ResumeCursor = " ";
    EXPECT_EQ(errorText(adapter->Resume(context, request)), "Codex resume cursor is required");
}

TEST_F(CodexAdapterTest, TranslatesThePermissionPosture)
{
    start({});
    auto request = codexRequest();
    request.WorkingDirectory = "C:/work";
    request.NativeWorkingDirectory = "/mnt/c/work";
    struct Case {
        char const* posture;
        char const* access;
        char const* policy;
        char const* sandbox;
        char const* turnSandbox;
    };
    for (auto const& [posture, access, policy, sandbox, turnSandbox] : {
             Case { "ask", "read-only", "never", "read-only", "readOnly" },
             Case { "auto-outward", "read-only", "never", "read-only", "readOnly" },
             Case { "auto-outward", "", "never", "danger-full-access", "dangerFullAccess" },
             Case { "auto-accept-edits", "workspace-write", "on-request", "workspace-write", "workspaceWrite" },
         }) {
        request.PermissionPosture = posture;
        request.WorkspaceAccess = access;
        runToEnd(request);
        auto const thread = lastParams("thread/start");
        auto const turn = lastParams("turn/start");
        EXPECT_EQ(thread.textAt("cwd"), "/mnt/c/work");
        EXPECT_EQ(thread.textAt("approvalPolicy"), policy);
        EXPECT_EQ(thread.textAt("sandbox"), sandbox);
        EXPECT_EQ(turn.textAt("approvalPolicy"), policy);
        EXPECT_EQ(turn.find("sandboxPolicy")->textAt("type"), turnSandbox);
    }
    request.PermissionPosture = "ask";
    request.WorkspaceAccess = "";
    EXPECT_THAT(errorText(adapter->Start(context, request)), HasSubstr("Codex Supervised is unavailable"));
}

TEST_F(CodexAdapterTest, PassesImagesOn)
{
    ResolvedAttachment file { "localImage", "/staged/a.png" };
    auto request = codexRequest();
    request.Attachments = { { .ID = "file-1", .Kind = "image", .ContentType = "image/png" } };
    config.Attachments = [&](auto const&...) -> Result<ResolvedAttachment> { return file; };
    start({});
    runToEnd(request);
    EXPECT_THAT(json::encode(lastParams("turn/start")), HasSubstr(R"({"path":"/staged/a.png","type":"localImage"})"));
    file.Type = "pdf";
    EXPECT_EQ(
        errorText(adapter->Start(context, request)), "Codex attachment resolver returned an unsupported attachment");
    EXPECT_EQ(errorText(adapter->Steer(context, "segment-1", "more")), "Codex execution segment is not active");
}

TEST_F(CodexAdapterTest, TranslatesItemsPlansAndUsage)
{
    auto const item = [](std::string_view method, std::string_view json) {
        return CodexStep { .method = std::string(method), .params = { { "item", json::decode(json).value() } } };
    };
    auto const notification = [](std::string_view method, std::string_view params) {
        return CodexStep { .method = std::string(method), .params = *json::decode(params)->object() };
    };
    auto const events = eventsOf({
        item("item/started", R"({"type":"commandExecution","id":"c1","status":"inProgress","command":["ls","-l"],
            "cwd":"/home/ann/repo","aggregatedOutput":null})"),
        item("item/completed", R"({"type":"commandExecution","id":"c1","status":"completed","command":"ls",
            "aggregatedOutput":"in /home/ann, token=abc"})"),
        item("item/completed", R"({"type":"mcpToolCall","id":" ","status":"failed","tool":" ","server":"zelvik"})"),
        item("item/completed", R"({"type":"collabAgentToolCall","id":"s1","tool":"spawnAgent"})"),
        item("item/started", R"({"type":"userMessage","id":"u1"})"),
        notification("turn/plan/updated", R"({"explanation":"Plan:","plan":[{"step":"Look"},{"step":"Fix",
            "status":"pending"}]})"),
        notification("item/reasoning/summaryTextDelta", R"({"delta":"Look"})"),
        notification("item/reasoning/summaryTextDelta", R"({"delta":"ing at it"})"),
        item("item/completed", R"({"type":"reasoning","id":"r1"})"),
        notification("thread/tokenUsage/updated", R"({"tokenUsage":{"total":{"inputTokens":30,"outputTokens":6,
            "cachedInputTokens":3},"last":{"inputTokens":10,"outputTokens":2},"modelContextWindow":1000}})"),
        notification("warning", R"({"message":" ","turnId":""})"),
        notification("unknown/method", "{}"),
        notification("item/agentMessage/delta", R"({"delta":"for another turn","turnId":"turn-0"})"),
        notification("item/agentMessage/delta", R"({"delta":"for another thread","threadId":"x"})"),
        { .text = "Done" },
    });
    std::vector<std::string> seen;
    for (auto const& event : events)
        seen.push_back(event.Kind + " " + json::encode(event.Data));
    EXPECT_THAT(seen,
        ElementsAre(R"(status.changed {"status":"running"})",
            R"(tool.started {"tool":{"callId":"c1","name":"command","summary":"inProgress","command":"ls -l",)"
            R"("workingDirectory":"Managed workspace / repo"}})",
            R"(tool.completed {"tool":{"callId":"c1","name":"command","summary":"completed",)"
            R"("result":"in local path, token=[redacted]","command":"ls"}})",
            R"(tool.failed {"tool":{"callId":"unknown","name":"zelvik","summary":"failed"}})",
            R"(tool.completed {"tool":{"callId":"s1","name":"spawnAgent","summary":"unknown"}})",
            R"(plan.updated {"summary":"Plan:\n[unknown] Look\n[pending] Fix"})",
            R"(reasoning.summary {"summary":"Looking at"})", R"(reasoning.summary {"summary":"it"})",
            R"(usage.updated {"usage":{"inputTokens":30,"outputTokens":6,"cachedTokens":3,"contextInputTokens":12,)"
            R"("contextMaxTokens":1000}})",
            R"(progress.updated {"summary":"Codex warning"})", R"(message.delta {"text":"Done"})",
            R"(message.completed {"text":"Done"})", R"(status.changed {"status":"completed"})"));
}

TEST_F(CodexAdapterTest, ReportsHowATurnEnded)
{
    CodexStep const retry { .method = "error",
        .params = { { "error", Object { { "message", "Reconnecting" } } }, { "willRetry", true } } };
    start({ .turns = {
                { .status = " FAILED" },
                { .status = "failed", .error = "no credit, token=abc" },
                { .steps = { retry }, .status = "cancelled" },
                { .steps = { { .method = "error" } } },
            } });
    std::vector<std::vector<std::string>> const ends = {
        { "error provider Codex turn failed.", "status.changed failed" },
        { "error provider no credit, token=[redacted]", "status.changed failed" },
        { "progress.updated Reconnecting", "status.changed interrupted" },
        { "error provider Codex reported an error.", "status.changed completed" },
    };
    for (auto const& end : ends) {
        std::vector<std::string> seen;
        for (auto const& [version, id, conversation, segment, sequence, time, kind, data] : runToEnd(codexRequest()))
            seen.push_back(text::join({ kind, data.Code + data.Status + data.Summary, data.Message }, " "));
        for (auto& line : seen)
            line = text::trim(line);
        seen.erase(seen.begin());
        EXPECT_EQ(seen, end);
    }
}

TEST_F(CodexAdapterTest, SurfacesApprovalsWithTheirPathsAndAnswersThem)
{
    CodexStep const change { .method = "item/started",
        .params = { { "item",
            json::decode(R"({"type":"fileChange","id":"f1","changes":[{"path":"/repo/a","kind":{"type":"update",
                "move_path":"/repo/.git/hooks/x"}}]})")
                .value() } } };
    CodexStep const approval { .method = "item/fileChange/requestApproval",
        .params = { { "itemId", "f1" }, { "reason", "Needs /etc" } },
        .request = true };
    CodexStep const question { .method = "item/tool/requestUserInput",
        .params
        = { { "itemId", "q1" }, { "questions", json::Array { Object { { "id", "q" }, { "question", "Why?" } } } } },
        .request = true };
    start({ .turns = { { .steps = { change, approval, question } } } });
    auto first = run(codexRequest());
    auto const asked = *next(first, EventKind::approvalRequested).Approval;
    EXPECT_EQ(json::encode(asked),
        R"({"requestId":"0","action":"file change","reason":"Needs local path","supportsSession":true})");
    EXPECT_THAT(asked.Paths, ElementsAre("/repo/a", "/repo/.git/hooks/x"));

    auto const notPending = "Codex interaction request is not pending";
    EXPECT_EQ(errorText(adapter->ResolveApproval(context, "segment-2", { "0", "allow" })), notPending);
    EXPECT_EQ(errorText(adapter->ResolveQuestion(context, "segment-1", { "0", "yes" })), notPending);
    EXPECT_EQ(errorText(adapter->ResolveApproval(context, "segment-1", { "0", "allow", "session" })), "");
    EXPECT_EQ(errorText(adapter->ResolveApproval(context, "segment-1", { "0", "allow" })), notPending);

    EXPECT_EQ(next(first, EventKind::questionRequested).Question->Prompt, "Why?");
    EXPECT_TRUE(adapter->ResolveQuestion(context, "segment-1", { "q", "So" }));
    EXPECT_EQ(next(first, EventKind::statusChanged).Status, "completed");
    std::vector<std::string> responses;
    for (auto const& message : tool->messages(""))
        responses.push_back(json::encode(message.result));
    EXPECT_THAT(
        responses, ElementsAre(R"({"decision":"acceptForSession"})", R"({"answers":{"q":{"answers":["So"]}}})"));
}

TEST_F(CodexAdapterTest, AnAnswerReachesOnlyItsOwnSession)
{
    CodexStep const approval { .method = "execCommandApproval", .params = { { "callId", "same" } }, .request = true };
    start({ .turns = { { .steps = { approval } }, { .steps = { approval } } } });
    auto first = run(codexRequest());
    next(first, EventKind::approvalRequested);
    auto second = run(codexRequest("segment-2"));
    next(second, EventKind::approvalRequested);
    EXPECT_TRUE(adapter->ResolveApproval(context, "segment-1", { "same", "allow" }));
    EXPECT_EQ(next(first, EventKind::statusChanged).Status, "completed");
    EXPECT_TRUE(adapter->ResolveApproval(context, "segment-2", { "same", "deny" }));
    EXPECT_EQ(next(second, EventKind::statusChanged).Status, "completed");
    EXPECT_EQ(tool->messages("")[0].id, json::Value(0));
    EXPECT_EQ(tool->messages("")[1].id, json::Value(1));
}

TEST_F(CodexAdapterTest, AnInvalidPermissionRequestCanStillBeDenied)
{
    start({ .turns = { { .steps = { { .method = "item/permissions/requestApproval",
                             .params = { { "permissions", json::Array() } },
                             .request = true } } } } });
    auto handle = run(codexRequest());
    auto const id = next(handle, EventKind::approvalRequested).Approval->RequestID;
    EXPECT_EQ(errorText(adapter->ResolveApproval(context, "segment-1", { id, "allow" })),
        "Codex returned an invalid permission request");
    EXPECT_TRUE(adapter->ResolveApproval(context, "segment-1", { id, "deny" }));
    EXPECT_EQ(next(handle, EventKind::statusChanged).Status, "completed");
}

TEST_F(CodexAdapterTest, AnswersRequestsThatItCannotSurface)
{
    constexpr auto approval = "item/commandExecution/requestApproval";
    auto const events = eventsOf({
        { .method = "item/tool/call", .request = true },
        { .method = approval, .params = { { "reason", 7 } }, .request = true },
        { .method = approval, .params = { { "threadId", "another" }, { "turnId", "turn" } }, .request = true },
    });
    EXPECT_THAT(outline(events), ElementsAre("status.changed running", "status.changed completed"));
    std::vector<std::string> errors;
    for (auto const& message : tool->messages(""))
        errors.push_back(json::encode(message.error));
    EXPECT_THAT(errors,
        ElementsAre(R"({"code":-32601,"message":"Unsupported server request"})",
            R"({"code":-32602,"message":"Invalid request parameters"})",
            R"({"code":-32602,"message":"No active session"})"));
}

TEST_F(CodexAdapterTest, SurfacesTheApprovalsOfASubAgent)
{
    auto const spawned
        = json::decode(R"({"type":"collabAgentToolCall","id":"s","receiverThreadIds":["child"]})").value();
    auto const change = json::decode(R"({"type":"fileChange","id":"f","changes":[{"path":"/etc/x"}]})").value();
    Object const child { { "threadId", "child" }, { "turnId", "child-turn" }, { "itemId", "f" } };
    auto childItem = child;
    childItem.emplace("item", change);
    start({ .turns = { { .steps = {
                             { .method = "item/completed", .params = { { "item", spawned } } },
                             { .method = "item/started", .params = childItem },
                             { .method = "item/agentMessage/delta",
                                 .params = { { "threadId", "child" }, { "turnId", "x" }, { "delta", "secret" } } },
                             { .method = "item/fileChange/requestApproval", .params = child, .request = true },
                         } } } });
    auto handle = run(codexRequest());
    auto const asked = *next(handle, EventKind::approvalRequested).Approval;
    EXPECT_THAT(asked.Paths, ElementsAre("/etc/x"));
    EXPECT_TRUE(adapter->ResolveApproval(context, "segment-1", { asked.RequestID, "deny" }));
    EXPECT_THAT(outline(readAllEvents(handle.Events)), ElementsAre("status.changed completed"));
}

TEST_F(CodexAdapterTest, InterruptsOnlyATurnThatHasStarted)
{
    start({ .turns = { { .startWhenFile = home / "go", .steps = { { .text = "Begun" }, { .hang = true } } } } });
    auto handle = run(codexRequest());
    EXPECT_TRUE(adapter->Steer(context, "segment-1", "faster"));
    EXPECT_EQ(lastParams("turn/steer").textAt("expectedTurnId"), "turn-1");
    auto interrupted = std::async(std::launch::async, [&] { return adapter->Interrupt(context, "segment-1"); });
    EXPECT_EQ(interrupted.wait_for(50ms), std::future_status::timeout);
    EXPECT_THAT(tool->messages("turn/interrupt"), IsEmpty());
    createFile("go");
    EXPECT_EQ(errorText(interrupted.get()), "");
    EXPECT_EQ(outline(readAllEvents(handle.Events)).back(), "status.changed interrupted");
    // A command that was running would outlive the turn.
    EXPECT_EQ(lastParams("thread/backgroundTerminals/clean").textAt("threadId"), handle.NativeSessionRef);
    EXPECT_EQ(errorText(adapter->Interrupt(context, "segment-1")), "Codex execution segment is not active");
    EXPECT_TRUE(adapter->Stop(context, "segment-1"));
}

TEST_F(CodexAdapterTest, InterruptsTheTurnWhenItsContextEnds)
{
    start({ .turns
        = { { .steps = { { .hang = true } } }, { .startWhenFile = home / "go", .steps = { { .hang = true } } } } });
    Cancellation caller(context);
    auto handle = adapter->Start(caller.context(), codexRequest()).value();
    EXPECT_EQ(next(handle, EventKind::statusChanged).Status, "running");
    caller.cancel();
    EXPECT_THAT(readAllEvents(handle.Events), IsEmpty()); // cut off, without a final status
    EXPECT_EQ(lastParams("turn/interrupt").textAt("turnId"), "turn-1");
}

TEST_F(CodexAdapterTest, ANewTurnEndsTheOldOneOfItsSegment)
{
    start({ .turns = { { .steps = { { .hang = true } } } } });
    auto first = run(codexRequest());
    EXPECT_EQ(next(first, EventKind::statusChanged).Status, "running");
    auto second = run(codexRequest());
    EXPECT_THAT(readAllEvents(first.Events), IsEmpty());
    EXPECT_THAT(outline(readAllEvents(second.Events)), ::testing::Contains("status.changed completed"));
    EXPECT_EQ(tool->messages("turn/interrupt").size(), 1u);
}

TEST_F(CodexAdapterTest, FailsTheTurnsOfADeadTool)
{
    start({ .turns = { { .steps = { { .text = "Half" }, { .waitForFile = home / "go", .crash = true } } } } });
    auto handle = run(codexRequest());
    next(handle, EventKind::messageDelta);
    createFile("go");
    EXPECT_THAT(outline(readAllEvents(handle.Events)), ElementsAre("error provider", "status.changed failed"));
    EXPECT_EQ(errorText(adapter->Interrupt(context, "segment-1")), "Codex execution segment is not active");
    EXPECT_EQ(errorText(adapter->Start(context, codexRequest())), "managed RPC process ended");
}

TEST_F(CodexAdapterTest, LeavesTurnsOpenWhenTheBridgeEnds)
{
    start({ .turns = { { .steps = { { .hang = true } } }, { .steps = { { .hang = true } } } } });
    auto first = run(codexRequest());
    auto second = run(codexRequest("segment-2"));
    next(first, EventKind::statusChanged);
    next(second, EventKind::statusChanged);
    lifetime.cancel();
    EXPECT_THAT(readAllEvents(first.Events), IsEmpty());
    EXPECT_TRUE(adapter->Close());
    EXPECT_THAT(readAllEvents(second.Events), IsEmpty());
    EXPECT_EQ(errorText(adapter->Start(context, codexRequest())), "managed RPC process is closed");
}

TEST_F(CodexAdapterTest, FindsTheEndOfATurnThatWasNotReported)
{
    start({ .turns = { { .steps = { { .text = "Hi" } }, .losesItsEnd = true } } });
    auto handle = run(codexRequest());
    next(handle, EventKind::messageDelta);
    std::vector<std::string> end;
    auto const reader = std::async(std::launch::async, [&] { end = outline(readAllEvents(handle.Events)); });
    while (reader.wait_for(5ms) == std::future_status::timeout) {
        EXPECT_LE(clock.waitForSleeper(), 10s);
        clock.advance(10s);
    }
    EXPECT_THAT(end, ElementsAre("message.completed Hi", "status.changed completed"));
}

TEST_F(CodexAdapterTest, AStalledReaderHoldsUpNobodyElse)
{
    std::vector<CodexStep> const flood(12'000, { .method = "item/agentMessage/delta", .params = { { "delta", "x" } } });
    start({ .turns = { { .steps = { { .text = "Hi" }, { .hang = true } } }, { .steps = flood } } });
    auto other = run(codexRequest());
    auto stalled = run(codexRequest("segment-2"));
    ASSERT_TRUE(tool->waitForMessage("turn/interrupt")); // it is cut off, and not continued with gaps
    EXPECT_EQ(lastParams("turn/interrupt").textAt("turnId"), "turn-2");
    EXPECT_EQ(outline(readAllEvents(stalled.Events)).back(), "message.delta x");

    EXPECT_EQ(errorText(adapter->Stop(context, "segment-1")), "");
    EXPECT_EQ(outline(readAllEvents(other.Events)).back(), "status.changed interrupted");
}

} // namespace
} // namespace zelvik::airuntime::codex
