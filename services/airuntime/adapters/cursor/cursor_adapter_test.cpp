/*
 * Runs the adapter against a scripted agent and checks both ends: the health, errors and events
 * that the caller sees, and the messages that the agent received. The tests set up the
 * configuration first, then start() with a script of canned results and turns, and change the
 * request between turns. Many tests wait for "session/prompt" at the agent before they stop a
 * turn, so that the turn is known to be running.
 */
#include "services/airuntime/adapters/cursor/test_cursor.h"

namespace zelvik::airuntime::cursor {
namespace {

// Each step mends the fault before it and so reaches the next check in New(). The configuration is
// moved away by each call and has to be built anew.
TEST_F(CursorAdapterTest, RefusesAnIncompleteConfiguration)
{
    auto const error = [&] { return errorText(New(std::move(config), silentLog(), systemClock())); };
    EXPECT_EQ(error(), "Cursor ACP transport is required");
    agent.emplace(home / "bin");
    config = { .Transport = connect() };
    // A default instance has schema version 0, so its own validation fails before the provider is
    // looked at.
    EXPECT_EQ(error(), "Cursor provider instance: unsupported schema version 0");
    config = { .Instance = testing::sampleProviderInstance(), .Transport = connect() };
    EXPECT_EQ(error(), "Cursor adapter requires a Cursor provider instance");
    config = { .Instance = testing::sampleProviderInstance(), .Transport = connect(), .WorkingDirectory = " " };
    config.Instance.Provider = "cursor";
    EXPECT_EQ(error(), "Cursor managed working directory is required");
}

TEST_F(CursorAdapterTest, DescribesTheAgentAndItsModels)
{
    // Never needed to yield an image here; ImageInput is only reported when a resolver is set and
    // the agent accepts images.
    config.ResolveImage = [](auto const&...) { return ResolvedImage {}; };
    // Three models go in and two come out: " fast " is trimmed and takes its id as label, " " is
    // dropped, and "b" keeps its name.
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
    // The configuration's default method is the one chosen from those that the agent offers.
    EXPECT_EQ(agent->received("authenticate")[0].textAt("methodId"), "cursor_login");
    EXPECT_TRUE(instance.Validate());
}

TEST_F(CursorAdapterTest, AsksTheSetupProbeBeforeTheAgent)
{
    std::vector<Result<SetupStatus>> answers { fail("no"), SetupStatus {}, SetupStatus { .Installed = true } };
    // Gives one answer per Describe. The third is installed but not authenticated, so it gets past
    // the first check only.
    config.Setup = [&, next = 0](Context const&) mutable { return answers[next++]; };
    start();
    for (auto const* expected :
        { "unavailable: Cursor setup status is unavailable", "unavailable: Cursor CLI is not installed",
            "authentication-required: Cursor authentication is required" }) {
        auto const health = adapter->Describe(context)->Health;
        EXPECT_EQ(health.State + ": " + health.Message, expected);
    }
    // Not even "initialize" was sent, so these answers can't have spoiled the handshake.
    EXPECT_THAT(agent->received(), IsEmpty());
}

TEST_F(CursorAdapterTest, KeepsTheOutcomeOfTheHandshake)
{
    start({ .results = { { "initialize", { R"({"protocolVersion":2})" } } } });
    auto const error = "Cursor ACP protocol version 2 is unsupported";
    EXPECT_EQ(adapter->Describe(context)->Health.Message, error);
    EXPECT_EQ(errorText(adapter->Start(context, request)), error);
    // One message in all: no login followed the refused version, and Start didn't repeat the
    // handshake.
    EXPECT_THAT(agent->received(), SizeIs(1));
}

TEST_F(CursorAdapterTest, RunsATurn)
{
    int cleanups = 0;
    // The cleanup counts its calls, which shows that the session runs it once for the turn.
    config.MCP = [&](auto const&...) {
        return MCPServers { { { .name = "zelvik", .command = "/bin/bridge" } }, [&] { ++cleanups; } };
    };
    // The option's id " llm " has to be trimmed and to win over the configured default "model".
    // The turn's text names a file under the home directory, and the events are expected to carry
    // only "a.txt".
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
    // Checked after the stream has been read to its end, as the cleanup belongs to the end of the
    // turn.
    EXPECT_EQ(cleanups, 1);

    auto const created = agent->received("session/new")[0];
    EXPECT_EQ(created.textAt("cwd"), home.path().string());
    // The server was given neither args nor env, yet both must arrive as empty lists.
    EXPECT_EQ(
        json::encode(*created.find("mcpServers")), R"([{"args":[],"command":"/bin/bridge","env":[],"name":"zelvik"}])");
    EXPECT_EQ(json::encode(agent->received("session/set_config_option")[0]),
        R"({"configId":"llm","sessionId":"s","value":"fast"})");
    // The instructions have no field of their own; they come first in the text, parted from the
    // input by an empty line.
    EXPECT_EQ(json::encode(agent->received("session/prompt")[0]),
        R"({"prompt":[{"text":"Be brief.\n\nHi","type":"text"}],"sessionId":"s"})");
}

TEST_F(CursorAdapterTest, ReportsToolsPlansAndThoughts)
{
    // Nine updates give seven events between the two status changes. The step to "in_progress"
    // yields none, and neither does the malformed last update, which must not fail the turn
    // either.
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
        // Tool events are shown by name and summary, the others by their summary, so the title
        // "ls" and the output "out" don't appear in these lines.
        lines.push_back(event.Kind + ": " + (tool ? tool->Name + " " + tool->Summary : event.Data.Summary));
    }
    // A missing status reads "unknown", the kind "execute" becomes "command" and "other" becomes
    // "tool". The to-do with blank content is left out of the second plan.
    EXPECT_THAT(lines,
        ElementsAre("status.changed: ", "reasoning.summary: Hm", "plan.updated: [pending] Test\n[unknown] Ship",
            "tool.started: command unknown", "tool.completed: command completed", "tool.started: tool unknown",
            "tool.failed: tool failed", "plan.updated: [unknown] Wait", "status.changed: "));
}

TEST_F(CursorAdapterTest, LeavesOutWhatALoadedSessionRepeats)
{
    // The agent repeats 500 old messages while it loads the session. That is far more than the
    // event queue's capacity of 64, and nobody reads the stream before Resume has returned.
    start({ .history = { { .text = "Old", .repeat = 500 } } });
    // The blanks must be gone when the agent gets the session's id.
    request.ResumeCursor = " s ";
    auto first = adapter->Resume(context, request).value();
    auto const events = readAllEvents(first.Events);
    EXPECT_THAT(outline(events),
        ElementsAre("status.changed running", "message.delta Hello from Cursor.",
            "message.completed Hello from Cursor.", "status.changed completed"));
    EXPECT_EQ(agent->received("session/load")[0].textAt("sessionId"), "s");

    // The ledger would take an event with a known id for a repeated one.
    auto second = adapter->Resume(context, request).value();
    // Compares the first event of both turns, which resumed the same session.
    EXPECT_NE(events[0].EventID, second.Events.next(context)->EventID);
}

TEST_F(CursorAdapterTest, RefusesWhatTheAgentCannotDo)
{
    // Switches off the configuration's half of the Resume capability; the agent's half alone must
    // not be enough.
    config.ResumeVerified = false;
    start({ .results = { { "session/new", { R"({"sessionId":" "})" } } } });
    // The request has no cursor yet, and that is reported before the missing capability.
    EXPECT_EQ(errorText(adapter->Resume(context, request)), "Cursor resume cursor is required");
    EXPECT_EQ(errorText(adapter->Start(context, request)), "Cursor returned an empty session identifier");
    EXPECT_EQ(
        errorText(adapter->Steer(context, "segment-1", "x")), "Cursor ACP does not support steering an active prompt");
    // The start that failed above has left no session behind. Interrupt calls that an error, Stop
    // does not.
    EXPECT_EQ(errorText(adapter->Interrupt(context, "segment-1")), "Cursor execution segment is not active");
    EXPECT_TRUE(adapter->Stop(context, "segment-1"));
    request.ResumeCursor = "s";
    EXPECT_EQ(errorText(adapter->Resume(context, request)),
        "Cursor session resume has not been verified for this CLI version");
    // Cleared so that the request is an ordinary start, refused for its reasoning effort alone.
    request.ResumeCursor.clear();
    request.ReasoningEffort = "high";
    EXPECT_EQ(errorText(adapter->Start(context, request)),
        "Cursor ACP reasoning effort selection is not supported by the verified integration");
}

TEST_F(CursorAdapterTest, SendsImages)
{
    // The attachment's id selects the outcome: "gone" fails with a path in its text, "empty"
    // returns no data, and another id gives an image.
    config.ResolveImage = [](Context const&, AttachmentRef const& image) -> Result<ResolvedImage> {
        if (image.ID == "gone")
            return fail("no file at /home/ann/x");
        return ResolvedImage { "image/png", image.ID == "empty" ? "" : "QUJD" };
    };
    start();
    request.Attachments = { { .ID = "a", .Kind = "image", .ContentType = "image/png" } };
    run();
    // Block 0 is the text, so the image is block 1.
    EXPECT_EQ(json::encode(agent->received("session/prompt")[0].find("prompt")->array()->at(1)),
        R"({"data":"QUJD","mimeType":"image/png","type":"image"})");
    request.Attachments[0].ID = "gone";
    // The resolver's error reaches the caller with the path replaced.
    EXPECT_EQ(errorText(adapter->Start(context, request)), "no file at local path");
    request.Attachments[0].ID = "empty";
    EXPECT_EQ(errorText(adapter->Start(context, request)), "Cursor image attachment resolver returned invalid content");
    // Both images failed after the agent had opened a session and it was in the table, so the
    // failed start must have taken it out again.
    EXPECT_EQ(errorText(adapter->Interrupt(context, "segment-1")), "Cursor execution segment is not active");
}

TEST_F(CursorAdapterTest, CancelsTheAgentHoweverATurnIsStopped)
{
    // One hanging turn for each of the three ways.
    start({ .turns = std::vector<testing::CursorAgentTurn>(3, { { { .hang = true } } }) });
    // The third way cancels the context that Start was given. It has to come last, because no
    // further turn could start from that context.
    Cancellation caller(context);
    std::function<void()> const ways[] = {
        [&] { EXPECT_TRUE(adapter->Interrupt(context, "segment-1")); },
        [&] { EXPECT_TRUE(adapter->Stop(context, "segment-1")); },
        [&] { caller.cancel(); },
    };
    for (std::size_t i = 0; i < std::size(ways); ++i) {
        auto handle = adapter->Start(caller.context(), request).value();
        // The script doesn't end these turns by itself, so a cancelled status can only come from
        // the stop. The count i + 1 waits for this turn's prompt and not for an earlier one.
        ASSERT_TRUE(agent->waitFor("session/prompt", i + 1));
        ways[i]();
        EXPECT_THAT(
            outline(readAllEvents(handle.Events)), ElementsAre("status.changed running", "status.changed cancelled"));
        // The events may end before the agent has read the cancellation, hence a wait and not a
        // plain look at what was received.
        EXPECT_TRUE(agent->waitFor("session/cancel", i + 1));
    }
}

TEST_F(CursorAdapterTest, StopsATurnThatNobodyReads)
{
    // With 1000 messages and a queue capacity of 64 the turn has more to report than the queue
    // takes while nobody reads.
    start({ .turns = { { { { .text = "x", .repeat = 1000 } } } } });
    auto handle = adapter->Start(context, request).value();
    ASSERT_TRUE(agent->waitFor("session/prompt"));
    EXPECT_TRUE(adapter->Stop(context, "segment-1"));
    // Only the last event is compared, since how many messages came through before the stop isn't
    // fixed.
    EXPECT_EQ(outline(readAllEvents(handle.Events)).back(), "status.changed cancelled");
}

TEST_F(CursorAdapterTest, StopsATurnWhoseAgentReadsNothing)
{
    start({ .deaf = true });
    // One mebibyte, 1,048,576 bytes.
    request.Input.assign(1 << 20, 'x'); // more than a pipe holds
    auto handle = adapter->Start(context, request).value();
    // Takes the "running" event out of the stream, which is why only the cancelled status is left
    // at the end.
    waitFor(handle.Events, EventKind::statusChanged);
    (void)context.sleep(20ms); // usually enough for the prompt to fill the pipe
    (void)adapter->Stop(context.withTimeout(20ms), "segment-1");
    // Stop had 20 ms and may have returned an error, but the reader must still get a final status.
    EXPECT_THAT(outline(readAllEvents(handle.Events)), ElementsAre("status.changed cancelled"));
}

TEST_F(CursorAdapterTest, ANewTurnReplacesTheOldOneOfItsSegment)
{
    start({ .turns = { { { { .hang = true } } }, { { { .hang = true } } } } });
    // Neither turn ends by itself, so the first can only end through the start of the second in
    // the same segment.
    auto first = adapter->Start(context, request).value();
    auto second = adapter->Start(context, request).value();
    EXPECT_EQ(outline(readAllEvents(first.Events)).back(), "status.changed cancelled");
    EXPECT_TRUE(adapter->Interrupt(context, "segment-1")); // the first turn's end has not removed the second
    EXPECT_EQ(outline(readAllEvents(second.Events)).back(), "status.changed cancelled");
}

TEST_F(CursorAdapterTest, ReportsHowTheAgentEndedTheTurn)
{
    // The reason is compared without regard to case or surrounding blanks, so " CANCELLED " counts
    // as cancelled. An empty reason counts as completed.
    std::pair<char const*, char const*> const cases[]
        = { { "max_tokens", "completed" }, { "", "completed" }, { " CANCELLED ", "cancelled" }, { "error", "failed" } };
    CursorAgentScript script;
    for (auto const& [reason, status] : cases)
        script.turns.push_back({ .stopReason = reason });
    script.turns.push_back({ { { .text = "Half" } }, "", R"({"code":-32603,"message":"No credit"})" });
    // The exit must come last in the script, because the agent isn't started again after it.
    script.turns.push_back({ { { .text = "Half" }, { .exit = true } } });
    start(script);
    for (auto const& [reason, status] : cases)
        EXPECT_EQ(run().back().Data.Status, status) << reason;

    // First the agent answers the prompt with an error, then it exits in mid-turn. Either way the
    // text sent so far is kept, and the error comes before the failed status.
    for (auto const* message : { "provider RPC -32603: No credit", "managed RPC process ended" }) {
        auto const events = run();
        EXPECT_THAT(outline(events),
            ElementsAre("status.changed running", "message.delta Half", "error provider", "status.changed failed"));
        EXPECT_EQ(events[2].Data.Message, message);
    }
    // The handshake succeeded long ago, so this error comes from the ended connection.
    EXPECT_EQ(errorText(adapter->Start(context, request)), "managed RPC process ended");
}

TEST_F(CursorAdapterTest, CloseEndsEveryTurnAndTheAgent)
{
    start({ .turns = { { { { .hang = true } } } } });
    auto handle = adapter->Start(context, request).value();
    ASSERT_TRUE(agent->waitFor("session/prompt"));
    EXPECT_TRUE(adapter->Close());
    // Closing twice must work, as the destructor calls Close() once more.
    EXPECT_TRUE(adapter->Close());
    // "cancelled" and not "failed" depends on the sessions being cancelled before the connection
    // is closed.
    EXPECT_EQ(outline(readAllEvents(handle.Events)).back(), "status.changed cancelled");
    EXPECT_FALSE(adapter->Start(context, request));
}

TEST_F(CursorAdapterTest, RepeatsACancellationThatTheAgentMissed)
{
    // The agent ignores the first "session/cancel", so the turn ends only after a second one.
    start({ .ignoredCancels = 1, .turns = { { { { .hang = true } } } } });
    auto handle = adapter->Start(context, request).value();
    ASSERT_TRUE(agent->waitFor("session/prompt"));
    EXPECT_TRUE(adapter->Interrupt(context, "segment-1"));
    // Interrupt has returned success, which means that the turn was closed within its wait and the
    // repetition came in time.
    EXPECT_THAT(agent->received("session/cancel"), SizeIs(2));
}

} // namespace
} // namespace zelvik::airuntime::cursor
