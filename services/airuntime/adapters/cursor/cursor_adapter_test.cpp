#include "services/airuntime/adapters/cursor/cursor_adapter.h"

#include "services/airuntime/rpc_process.h"
#include "testing/error_text.h"
#include "testing/fake_adapter.h"
#include "testing/fake_cursor_agent.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>

namespace zelvik::airuntime::cursor {
namespace {

using namespace airuntimeprotocol;
using namespace std::chrono_literals;
using testing::CursorAgentScript;
using testing::CursorAgentStep;
using ::testing::Each;
using ::testing::ElementsAre;
using testing::errorText;
using ::testing::IsEmpty;
using testing::outline;
using testing::readAllEvents;
using ::testing::SizeIs;

constexpr char permissionOptions[] = R"([{"optionId":"once","name":"Allow once","kind":"allow_once"},
    {"optionId":"always","name":"Always allow","kind":"allow_always"},
    {"optionId":"reject","name":"Reject","kind":"reject_once"}])";

CursorAgentStep askPermission(std::string_view toolCall)
{
    return { .request = "session/request_permission",
        .params = { fmt::format(R"({{"toolCall":{},"options":{}}})", toolCall, permissionOptions) } };
}

CursorAgentStep update(std::string json)
{
    return { .update = { std::move(json) } };
}

struct CursorAdapterTest : ::testing::Test {
    CursorAdapterTest()
    {
        config.Instance = testing::sampleProviderInstance("cursor-desktop");
        config.Instance.Provider = "cursor";
        config.Instance.Models.clear();
        config.Instance.Health.Version.clear();
        config.WorkingDirectory = home.path();
        config.ResumeVerified = true;
        request.NativeWorkingDirectory = home.path();
    }

    std::unique_ptr<RPCTransport> connect() const
    {
        return startManagedRPCProcess({ .program = agent->program(),
                                          .arguments = { "acp" },
                                          .environment = { "HOME=" + home.path().string() },
                                          .inheritEnvironment = false },
            {})
            .value();
    }

    void start(CursorAgentScript const& script = {})
    {
        agent.emplace(home / "bin", script);
        config.Transport = connect();
        adapter = New(std::move(config), silentLog(), systemClock()).value();
    }

    std::vector<EventEnvelope> run()
    {
        auto handle = adapter->Start(context, request).value();
        return readAllEvents(handle.Events);
    }

    // Reads up to the first event of this kind.
    EventEnvelope waitFor(EventStream& events, std::string_view kind)
    {
        while (true) {
            auto event = events.next(context).value();
            if (event.Kind == kind)
                return event;
        }
    }

    json::Value lastResponse() const
    {
        json::Value last;
        for (auto const& message : agent->received()) {
            if (!message.find("method"))
                last = message;
        }
        return last;
    }

    Context const context = Context::background().withTimeout(30s);
    testing::TemporaryHome const home;
    Config config;
    ExecutionRequest request = testing::sampleExecutionRequest();
    std::optional<testing::FakeCursorAgent> agent;
    std::shared_ptr<Adapter> adapter;
};

TEST_F(CursorAdapterTest, RefusesAnIncompleteConfiguration)
{
    auto const error = [&] { return errorText(New(std::move(config), silentLog(), systemClock())); };
    EXPECT_EQ(error(), "Cursor ACP transport is required");
    agent.emplace(home / "bin");
    config = { .Transport = connect() };
    EXPECT_EQ(error(), "Cursor provider instance: unsupported schema version 0");
    config = { .Instance = testing::sampleProviderInstance(), .Transport = connect() };
    EXPECT_EQ(error(), "Cursor adapter requires a Cursor provider instance");
    config = { .Instance = testing::sampleProviderInstance(), .Transport = connect(), .WorkingDirectory = " " };
    config.Instance.Provider = "cursor";
    EXPECT_EQ(error(), "Cursor managed working directory is required");
}

TEST_F(CursorAdapterTest, DescribesTheAgentAndItsModels)
{
    config.ResolveImage = [](auto const&...) { return ResolvedImage {}; };
    start({ .results = { { "cursor/list_available_models",
                { R"({"models":[{"value":" fast ","name":""},{"value":" "},{"value":"b","name":"Big"}]})" } } } });
    auto const instance = adapter->Describe(context).value();
    EXPECT_EQ(instance.Health.State, "ready");
    EXPECT_EQ(instance.Health.Version, "2026.01.15-abcdef");
    EXPECT_EQ(instance.Health.ProtocolVersion, "acp/1");
    EXPECT_TRUE(instance.Capabilities.Resume && instance.Capabilities.ImageInput && !instance.Capabilities.Steer);
    ASSERT_THAT(instance.Models, SizeIs(2));
    EXPECT_EQ(instance.Models[0].ID + "/" + instance.Models[0].Label, "fast/fast");
    EXPECT_EQ(instance.Models[1].Label, "Big");
    EXPECT_EQ(agent->received("authenticate")[0].textAt("methodId"), "cursor_login");
    EXPECT_TRUE(instance.Validate());
}

TEST_F(CursorAdapterTest, AsksTheSetupProbeBeforeTheAgent)
{
    std::vector<Result<SetupStatus>> answers { fail("no"), SetupStatus {}, SetupStatus { .Installed = true } };
    config.Setup = [&, next = 0](Context const&) mutable { return answers[next++]; };
    start();
    for (auto const* expected :
        { "unavailable: Cursor setup status is unavailable", "unavailable: Cursor CLI is not installed",
            "authentication-required: Cursor authentication is required" }) {
        auto const health = adapter->Describe(context)->Health;
        EXPECT_EQ(health.State + ": " + health.Message, expected);
    }
    EXPECT_THAT(agent->received(), IsEmpty());
}

TEST_F(CursorAdapterTest, KeepsTheOutcomeOfTheHandshake)
{
    start({ .results = { { "initialize", { R"({"protocolVersion":2})" } } } });
    auto const error = "Cursor ACP protocol version 2 is unsupported";
    EXPECT_EQ(adapter->Describe(context)->Health.Message, error);
    EXPECT_EQ(errorText(adapter->Start(context, request)), error);
    EXPECT_THAT(agent->received(), SizeIs(1));
}

TEST_F(CursorAdapterTest, RunsATurn)
{
    int cleanups = 0;
    config.MCP = [&](auto const&...) {
        return MCPServers { { { .name = "zelvik", .command = "/bin/bridge" } }, [&] { ++cleanups; } };
    };
    start({ .results = { { "session/new",
                { R"({"sessionId":"s","configOptions":[{"id":" llm ","category":"model","options":[]}]})" } } },
        .turns = { { { { .text = "See " }, { .text = home.path().string() + "/a.txt" }, { .text = "." } } } } });
    request.ModelID = "fast";
    request.Instructions = "Be brief.";
    auto handle = adapter->Start(context, request).value();
    EXPECT_EQ(handle.NativeSessionRef, "s");
    EXPECT_THAT(outline(readAllEvents(handle.Events)),
        ElementsAre("status.changed running", "message.delta See ", "message.delta a.txt", "message.delta .",
            "message.completed See a.txt.", "status.changed completed"));
    EXPECT_EQ(cleanups, 1);

    auto const created = agent->received("session/new")[0];
    EXPECT_EQ(created.textAt("cwd"), home.path().string());
    EXPECT_EQ(
        json::encode(*created.find("mcpServers")), R"([{"args":[],"command":"/bin/bridge","env":[],"name":"zelvik"}])");
    EXPECT_EQ(json::encode(agent->received("session/set_config_option")[0]),
        R"({"configId":"llm","sessionId":"s","value":"fast"})");
    EXPECT_EQ(json::encode(agent->received("session/prompt")[0]),
        R"({"prompt":[{"text":"Be brief.\n\nHi","type":"text"}],"sessionId":"s"})");
}

TEST_F(CursorAdapterTest, ReportsToolsPlansAndThoughts)
{
    start({ .turns
        = { { {
            update(R"({"sessionUpdate":"agent_thought_chunk","content":{"type":"text","text":"Hm"}})"),
            update(R"({"sessionUpdate":"plan","entries":[{"content":"Test","status":"pending"},{"content":"Ship"}]})"),
            update(R"({"sessionUpdate":"tool_call","toolCallId":"1","title":"bash","kind":"execute","content":[]})"),
            update(R"({"sessionUpdate":"tool_call_update","toolCallId":"1","status":"in_progress"})"),
            update(R"({"sessionUpdate":"tool_call_update","toolCallId":"1","status":"completed","title":"ls",
                    "content":[{"type":"content","content":{"type":"text","text":"out"}}]})"),
            update(R"({"sessionUpdate":"tool_call","toolCallId":"2","kind":"other"})"),
            update(R"({"sessionUpdate":"tool_call_update","toolCallId":"2","status":"failed"})"),
            { .notify = "cursor/update_todos",
                .params = { R"({"toolCallId":"?","todos":[{"title":"Wait"},{"content":" "}]})" } },
            { .notify = "session/update", .params = { R"({"update":7})" } },
        } } } });
    std::vector<std::string> lines;
    for (auto const& event : run()) {
        auto const& tool = event.Data.Tool;
        lines.push_back(event.Kind + ": " + (tool ? tool->Name + " " + tool->Summary : event.Data.Summary));
    }
    EXPECT_THAT(lines,
        ElementsAre("status.changed: ", "reasoning.summary: Hm", "plan.updated: [pending] Test\n[unknown] Ship",
            "tool.started: command unknown", "tool.completed: command completed", "tool.started: tool unknown",
            "tool.failed: tool failed", "plan.updated: [unknown] Wait", "status.changed: "));
}

TEST_F(CursorAdapterTest, LeavesOutWhatALoadedSessionRepeats)
{
    start({ .history = { { .text = "Old", .repeat = 500 } } });
    request.ResumeCursor = " s ";
    auto handle = adapter->Resume(context, request).value(); // nobody reads the 500 events yet
    auto const events = readAllEvents(handle.Events);
    ASSERT_THAT(events, SizeIs(504));
    EXPECT_EQ(events[502].Data.Text, "Hello from Cursor.");
    EXPECT_EQ(agent->received("session/load")[0].textAt("sessionId"), "s");

    // The ledger would take an event with a known id for a repeated one.
    auto again = adapter->Resume(context, request).value();
    EXPECT_NE(events[0].EventID, again.Events.next(context)->EventID);
}

TEST_F(CursorAdapterTest, RefusesWhatTheAgentCannotDo)
{
    config.ResumeVerified = false;
    start({ .results = { { "session/new", { R"({"sessionId":" "})" } } } });
    EXPECT_EQ(errorText(adapter->Resume(context, request)), "Cursor resume cursor is required");
    EXPECT_EQ(errorText(adapter->Start(context, request)), "Cursor returned an empty session identifier");
    EXPECT_EQ(
        errorText(adapter->Steer(context, "segment-1", "x")), "Cursor ACP does not support steering an active prompt");
    EXPECT_EQ(errorText(adapter->Interrupt(context, "segment-1")), "Cursor execution segment is not active");
    EXPECT_TRUE(adapter->Stop(context, "segment-1"));
    request.ResumeCursor = "s";
    EXPECT_EQ(errorText(adapter->Resume(context, request)),
        "Cursor session resume has not been verified for this CLI version");
    request.ResumeCursor.clear();
    request.ReasoningEffort = "high";
    EXPECT_EQ(errorText(adapter->Start(context, request)),
        "Cursor ACP reasoning effort selection is not supported by the verified integration");
}

TEST_F(CursorAdapterTest, SendsImages)
{
    config.ResolveImage = [](Context const&, AttachmentRef const& image) -> Result<ResolvedImage> {
        if (image.ID == "gone")
            return fail("no file at /home/ann/x");
        return ResolvedImage { "image/png", image.ID == "empty" ? "" : "QUJD" };
    };
    start();
    request.Attachments = { { .ID = "a", .Kind = "image", .ContentType = "image/png" } };
    run();
    EXPECT_EQ(json::encode(agent->received("session/prompt")[0].find("prompt")->array()->at(1)),
        R"({"data":"QUJD","mimeType":"image/png","type":"image"})");
    request.Attachments[0].ID = "gone";
    EXPECT_EQ(errorText(adapter->Start(context, request)), "no file at local path");
    request.Attachments[0].ID = "empty";
    EXPECT_EQ(errorText(adapter->Start(context, request)), "Cursor image attachment resolver returned invalid content");
    EXPECT_EQ(errorText(adapter->Interrupt(context, "segment-1")), "Cursor execution segment is not active");
}

TEST_F(CursorAdapterTest, CancelsTheAgentHoweverATurnIsStopped)
{
    start({ .turns = std::vector<testing::CursorAgentTurn>(3, { { { .hang = true } } }) });
    Cancellation caller(context);
    std::function<void()> const ways[] = {
        [&] { EXPECT_TRUE(adapter->Interrupt(context, "segment-1")); },
        [&] { EXPECT_TRUE(adapter->Stop(context, "segment-1")); },
        [&] { caller.cancel(); },
    };
    for (std::size_t i = 0; i < std::size(ways); ++i) {
        auto handle = adapter->Start(caller.context(), request).value();
        ASSERT_TRUE(agent->waitFor("session/prompt", i + 1));
        ways[i]();
        EXPECT_THAT(
            outline(readAllEvents(handle.Events)), ElementsAre("status.changed running", "status.changed cancelled"));
        EXPECT_TRUE(agent->waitFor("session/cancel", i + 1));
    }
}

TEST_F(CursorAdapterTest, StopsATurnThatNobodyReads)
{
    start({ .turns = { { { { .text = "x", .repeat = 1000 } } } } });
    auto handle = adapter->Start(context, request).value();
    ASSERT_TRUE(agent->waitFor("session/prompt"));
    EXPECT_TRUE(adapter->Stop(context, "segment-1"));
    EXPECT_EQ(outline(readAllEvents(handle.Events)).back(), "status.changed cancelled");
}

TEST_F(CursorAdapterTest, StopsATurnWhoseAgentReadsNothing)
{
    start({ .deaf = true });
    request.Input.assign(1 << 20, 'x'); // more than a pipe holds
    auto handle = adapter->Start(context, request).value();
    waitFor(handle.Events, EventKind::statusChanged);
    (void)context.sleep(20ms); // usually enough for the prompt to fill the pipe
    (void)adapter->Stop(context.withTimeout(20ms), "segment-1");
    EXPECT_THAT(outline(readAllEvents(handle.Events)), ElementsAre("status.changed cancelled"));
}

TEST_F(CursorAdapterTest, ANewTurnReplacesTheOldOneOfItsSegment)
{
    start({ .turns = { { { { .hang = true } } }, { { { .hang = true } } } } });
    auto first = adapter->Start(context, request).value();
    auto second = adapter->Start(context, request).value();
    EXPECT_EQ(outline(readAllEvents(first.Events)).back(), "status.changed cancelled");
    EXPECT_TRUE(adapter->Interrupt(context, "segment-1")); // the first turn's end has not removed the second
    EXPECT_EQ(outline(readAllEvents(second.Events)).back(), "status.changed cancelled");
}

TEST_F(CursorAdapterTest, ReportsHowTheAgentEndedTheTurn)
{
    std::pair<char const*, char const*> const cases[]
        = { { "max_tokens", "completed" }, { "", "completed" }, { " CANCELLED ", "cancelled" }, { "error", "failed" } };
    CursorAgentScript script;
    for (auto const& [reason, status] : cases)
        script.turns.push_back({ .stopReason = reason });
    script.turns.push_back({ { { .text = "Half an ans" }, { .exit = true } } });
    start(script);
    for (auto const& [reason, status] : cases)
        EXPECT_EQ(run().back().Data.Status, status) << reason;

    EXPECT_THAT(outline(run()),
        ElementsAre("status.changed running", "message.delta Half an ans", "error provider", "status.changed failed"));
    EXPECT_EQ(errorText(adapter->Start(context, request)), "managed RPC process ended");
}

TEST_F(CursorAdapterTest, CloseEndsEveryTurnAndTheAgent)
{
    start({ .turns = { { { { .hang = true } } } } });
    auto handle = adapter->Start(context, request).value();
    ASSERT_TRUE(agent->waitFor("session/prompt"));
    EXPECT_TRUE(adapter->Close());
    EXPECT_TRUE(adapter->Close());
    EXPECT_EQ(outline(readAllEvents(handle.Events)).back(), "status.changed cancelled");
    EXPECT_FALSE(adapter->Start(context, request));
}

// ---- The agent's requests

TEST_F(CursorAdapterTest, PassesPermissionRequestsToTheUser)
{
    start({ .turns = { { { askPermission(R"({"toolCallId":"1","title":"Run it","kind":"execute",
                "rawInput":{"command":"TOKEN=abc make"}})"),
                askPermission(
                    fmt::format(R"({{"toolCallId":"2","title":"{0}","kind":"edit","locations":[{{"path":"{0}"}}]}})",
                        (home / ".git/hooks/pre-commit").string())) } } } });
    auto handle = adapter->Start(context, request).value();

    auto const command = *waitFor(handle.Events, EventKind::approvalRequested).Data.Approval;
    EXPECT_EQ(command.RequestID, "0");
    EXPECT_EQ(command.Action, "Run it");
    EXPECT_EQ(command.Command, "TOKEN=[redacted] make");
    EXPECT_TRUE(command.SupportsSession);
    EXPECT_EQ(errorText(adapter->ResolveApproval(context, "segment-1", { "0", "perhaps", "" })),
        "Cursor approval decision is not offered by the provider");
    auto const notPending = "Cursor interaction request is not pending for this session";
    EXPECT_EQ(errorText(adapter->ResolveApproval(context, "segment-2", { "0", "allow", "" })), notPending);
    EXPECT_EQ(errorText(adapter->ResolveQuestion(context, "segment-1", { "0", "yes" })), notPending);
    EXPECT_TRUE(adapter->ResolveApproval(context, "segment-1", { "0", " Allow ", "once" }));
    EXPECT_EQ(errorText(adapter->ResolveApproval(context, "segment-1", { "0", "allow", "" })), notPending);
    EXPECT_EQ(waitFor(handle.Events, EventKind::approvalResolved).Data.Approval->Decision, " Allow ");

    auto const write = *waitFor(handle.Events, EventKind::approvalRequested).Data.Approval;
    EXPECT_EQ(json::encode(lastResponse()),
        R"({"id":0,"jsonrpc":"2.0","result":{"outcome":{"optionId":"once","outcome":"selected"}}})");
    EXPECT_EQ(write.Action, "edit .git/hooks/pre-commit");
    EXPECT_THAT(write.Paths, ElementsAre((home / ".git/hooks/pre-commit").string()));
    EXPECT_TRUE(adapter->ResolveApproval(context, "segment-1", { "1", "cancel", "" }));
    EXPECT_THAT(outline(readAllEvents(handle.Events)), ElementsAre("status.changed completed"));
    EXPECT_EQ(json::encode(lastResponse()), R"({"id":1,"jsonrpc":"2.0","result":{"outcome":{"outcome":"cancelled"}}})");
}

TEST_F(CursorAdapterTest, AllowsToolsByItselfOnlyWhereThePostureSaysSo)
{
    struct {
        char const* posture;
        char const* access;
        char const* option; // empty when the user is asked
    } const cases[] = {
        { "ask", "", "" },
        { "auto-accept-edits", "workspace-write", "" },
        { "auto", "workspace-write", "once" },
        { "auto-outward", "", "always" },
        { "auto", "read-only", "" },
        { "auto-outward", "read-only", "" },
    };
    start({ .turns = std::vector<testing::CursorAgentTurn>(
                std::size(cases), { { askPermission(R"({"toolCallId":"1","title":"x","kind":"edit"})") } }) });
    for (auto const& [posture, access, option] : cases) {
        SCOPED_TRACE(fmt::format("{} {}", posture, access));
        request.PermissionPosture = posture;
        request.WorkspaceAccess = access;
        auto handle = adapter->Start(context, request).value();
        if (std::string_view(option).empty()) {
            waitFor(handle.Events, EventKind::approvalRequested);
            EXPECT_TRUE(adapter->Stop(context, "segment-1"));
            continue;
        }
        EXPECT_THAT(
            outline(readAllEvents(handle.Events)), ElementsAre("status.changed running", "status.changed completed"));
        EXPECT_EQ(lastResponse().find("result")->find("outcome")->textAt("optionId"), option);
    }
}

TEST_F(CursorAdapterTest, AnswersSeveralQuestionsAtOnce)
{
    start({ .turns = { { { { .request = "cursor/ask_question", .params = { R"({"toolCallId":"?","questions":[
                {"id":"colour","prompt":"Which colour?","options":[{"id":"r","label":"Red"}]},{"prompt":" "}]})" } } } } } });
    auto handle = adapter->Start(context, request).value();
    auto const first = *waitFor(handle.Events, EventKind::questionRequested).Data.Question;
    EXPECT_EQ(first.RequestID + first.Prompt + first.Options.at(0).Label, "colourWhich colour?Red");
    auto const second = *waitFor(handle.Events, EventKind::questionRequested).Data.Question;
    EXPECT_EQ(second.RequestID + second.Prompt, "0-2Cursor needs more information.");

    EXPECT_EQ(errorText(adapter->ResolveQuestion(context, "segment-1", { "colour", " " })),
        "Cursor question answer is required");
    EXPECT_TRUE(adapter->ResolveQuestion(context, "segment-1", { "colour", " Red " }));
    EXPECT_EQ(waitFor(handle.Events, EventKind::questionResolved).Data.Question->Answer, "Red");
    EXPECT_TRUE(lastResponse().isNull());
    EXPECT_TRUE(adapter->ResolveQuestion(context, "segment-1", { "0-2", "No" }));
    EXPECT_EQ(outline(readAllEvents(handle.Events)).back(), "status.changed completed");
    EXPECT_EQ(json::encode(*lastResponse().find("result")),
        R"({"answers":{"0-2":{"answers":["No"]},"colour":{"answers":["Red"]}}})");
}

TEST_F(CursorAdapterTest, AnswersEveryOtherRequestAtOnce)
{
    std::pair<CursorAgentStep, char const*> const cases[] = {
        { { .request = "cursor/create_plan", .params = { R"({"plan":"Think first"})" } },
            R"("result":{"accepted":true})" },
        { { .request = "fs/read_text_file" }, R"("error":{"code":-32601,"message":"Unsupported server request"})" },
        { { .request = "session/request_permission", .params = { R"({"options":5})" } },
            R"("error":{"code":-32602,"message":"The request is not valid, or its session has ended"})" },
    };
    CursorAgentScript script;
    for (auto const& [step, response] : cases)
        script.turns.push_back({ { step } });
    start(script);
    for (auto const& [step, response] : cases) {
        EXPECT_EQ(run().back().Data.Status, "completed");
        EXPECT_THAT(json::encode(lastResponse()), ::testing::HasSubstr(response));
    }
}

} // namespace
} // namespace zelvik::airuntime::cursor
