/*
 * Runs the adapter against a scripted agent and checks both ends: the events that the user would
 * see and the JSON that the agent got back. Only the first test calls selectPermissionOption
 * directly. A script is a list of turns, and each start of the request plays the next one, so
 * table tests build one turn per case in the same order. The agent's first request has the id 0,
 * which the answers name as the text "0". Where timing matters, the agent waits for a file that
 * the test creates.
 */
#include "services/airuntime/adapters/cursor/requests.h"

#include "services/airuntime/adapters/cursor/test_cursor.h"

#include <future>

namespace zelvik::airuntime::cursor {
namespace {

// Offers one option of each sort: a single allow, a lasting allow and a refusal. The lasting one
// is what makes SupportsSession true.
constexpr char permissionOptions[] = R"([{"optionId":"once","name":"Allow once","kind":"allow_once"},
    {"optionId":"always","name":"Always allow","kind":"allow_always"},
    {"optionId":"reject","name":"Reject","kind":"reject_once"}])";

CursorAgentStep askPermission(std::string_view toolCall)
{
    // The doubled braces are fmt's way to write a literal brace; the two single pairs take the
    // tool call and the options.
    return { .request = "session/request_permission",
        .params = { fmt::format(R"({{"toolCall":{},"options":{}}})", toolCall, permissionOptions) } };
}

using CursorRequests = CursorAdapterTest;

TEST_F(CursorRequests, FollowTheDecisionAndItsScope)
{
    std::vector<PermissionOption> const all {
        { "always", "Always allow", "allow_always" },
        { "never", "Don't allow", "reject_once" }, // its name holds "allow", its kind "once"
        { "once", "Allow", "allow_once" },
    };
    // One list lacks the single allow and the other the lasting one, to show that neither scope is
    // replaced by the other.
    std::vector<PermissionOption> const lasting { all[0], all[1] };
    std::vector<PermissionOption> const single { all[1], all[2] };

    struct {
        // The last case binds this reference to a temporary vector. It lives as long as the array,
        // because the array is initialized with braces.
        std::vector<PermissionOption> const& offered;
        char const* decision;
        char const* scope;
        std::optional<std::string> chosen;
    } const cases[] = {
        { all, "allow", "", "once" },
        { all, "approved", "once", "once" },
        { all, "accept", "session", "always" },
        { all, "approve", "always", "always" },
        { all, "deny", "session", "never" },
        { all, "decline", "", "never" },
        { all, "maybe", "", std::nullopt },
        { lasting, "allow", "once", std::nullopt }, // allows no more than the user did
        { single, "allow", "session", std::nullopt },
        { { all[2] }, "reject", "", std::nullopt },
    };
    for (auto const& [offered, decision, scope, chosen] : cases)
        EXPECT_EQ(selectPermissionOption(offered, decision, scope), chosen) << decision << " " << scope;
}

TEST_F(CursorRequests, PassesPermissionRequestsToTheUser)
{
    // The file "go" holds back the second request until the first one's resolved event has been
    // read. Otherwise the second approval event could arrive earlier, and waitFor would drop it
    // while looking for the resolved one.
    start({ .turns = { { { askPermission(R"({"toolCallId":"1","title":"Run it","kind":"execute",
                "rawInput":{"command":"TOKEN=abc make"}})"),
                { .waitForFile = home / "go" },
                askPermission(
                    fmt::format(R"({{"toolCallId":"2","title":"{0}","kind":"edit","locations":[{{"path":"{0}"}}]}})",
                        (home / ".git/hooks/pre-commit").string())) } } } });
    auto handle = adapter->Start(context, request).value();

    auto const command = *waitFor(handle.Events, EventKind::approvalRequested).Data.Approval;
    EXPECT_EQ(command.RequestID, "0");
    EXPECT_EQ(command.Action, "Run it");
    EXPECT_EQ(command.Command, "TOKEN=[redacted] make");
    EXPECT_EQ(command.FullCommand, "TOKEN=abc make");
    EXPECT_TRUE(command.SupportsSession);
    // The refusal must leave the request pending, or the valid answer further down would fail.
    EXPECT_EQ(errorText(adapter->ResolveApproval(context, "segment-1", { "0", "perhaps", "" })),
        "Cursor approval decision is not offered by the provider");
    auto const notPending = "Cursor interaction request is not pending for this session";
    // Neither another segment nor the question table knows this id, so both calls report the same
    // error.
    EXPECT_EQ(errorText(adapter->ResolveApproval(context, "segment-2", { "0", "allow", "" })), notPending);
    EXPECT_EQ(errorText(adapter->ResolveQuestion(context, "segment-1", { "0", "yes" })), notPending);
    // The spaces and the capital letter show that the decision is normalized before an option is
    // chosen. The event below still carries it as the user wrote it.
    EXPECT_TRUE(adapter->ResolveApproval(context, "segment-1", { "0", " Allow ", "once" }));
    // The same id again fails, as an answered request is no longer pending.
    EXPECT_EQ(errorText(adapter->ResolveApproval(context, "segment-1", { "0", "allow", "" })), notPending);
    EXPECT_EQ(waitFor(handle.Events, EventKind::approvalResolved).Data.Approval->Decision, " Allow ");
    ASSERT_TRUE(createFile(home / "go", "", Access::Private));

    auto const write = *waitFor(handle.Events, EventKind::approvalRequested).Data.Approval;
    // The id goes back as the number 0, although the user's side knows it as the text "0".
    EXPECT_EQ(json::encode(lastResponse()),
        R"({"id":0,"jsonrpc":"2.0","result":{"outcome":{"optionId":"once","outcome":"selected"}}})");
    // The title was the full path. The action shows it without the home directory and with the
    // kind in front, while Paths keeps it whole.
    EXPECT_EQ(write.Action, "edit .git/hooks/pre-commit");
    EXPECT_THAT(write.Paths, ElementsAre((home / ".git/hooks/pre-commit").string()));
    // Cancelling answers the agent but emits no approval.resolved, so the end of the turn is the
    // only event left to read.
    EXPECT_TRUE(adapter->ResolveApproval(context, "segment-1", { "1", "cancel", "" }));
    EXPECT_THAT(outline(readAllEvents(handle.Events)), ElementsAre("status.changed completed"));
    EXPECT_EQ(json::encode(lastResponse()), R"({"id":1,"jsonrpc":"2.0","result":{"outcome":{"outcome":"cancelled"}}})");
}

TEST_F(CursorRequests, AnswersItselfOnlyWhenNobodyIsThere)
{
    struct {
        char const* profile;
        char const* posture;
        char const* access;
        char const* option; // empty when the user is asked
    } const cases[] = {
        { "chat", "ask", "", "" },
        { "chat", "auto-outward", "", "" }, // the caller knows the rules
        { "structured", "auto", "workspace-write", "once" },
        { "structured", "ask", "workspace-write", "reject" },
        { "structured", "auto", "read-only", "reject" },
    };
    // All cases share one agent, which uses up one turn for each.
    start({ .turns = std::vector<testing::CursorAgentTurn>(
                std::size(cases), { { askPermission(R"({"toolCallId":"1","title":"x","kind":"edit"})") } }) });
    // In the structured cases, only the posture "auto" together with a writable workspace leads to
    // an allow; asking or a read-only workspace leads to the refusing option.
    for (auto const& [profile, posture, access, option] : cases) {
        SCOPED_TRACE(fmt::format("{} {} {}", profile, posture, access));
        request.Profile = profile;
        request.PermissionPosture = posture;
        request.WorkspaceAccess = access;
        auto handle = adapter->Start(context, request).value();
        if (std::string_view(option).empty()) {
            waitFor(handle.Events, EventKind::approvalRequested);
            // Ends the turn with its request still open, so that the next case can start the same
            // segment.
            EXPECT_TRUE(adapter->Stop(context, "segment-1"));
            continue;
        }
        // The whole stream is compared, which proves that no approval event reached the user.
        EXPECT_THAT(
            outline(readAllEvents(handle.Events)), ElementsAre("status.changed running", "status.changed completed"));
        EXPECT_EQ(lastResponse().find("result")->find("outcome")->textAt("optionId"), option);
    }
}

TEST_F(CursorRequests, NamesTheFilesOfARequest)
{
    // The file is named in the locations and the content, in the content alone, and in the raw
    // input alone. The first call also shows that a file named twice is listed once.
    char const* const calls[] = {
        R"({"toolCallId":"1","title":"edit","kind":"edit","locations":[{"path":"/w/a.txt"}],"content":[{"path":"/w/a.txt"}]})",
        R"({"toolCallId":"1","title":"edit","kind":"edit","content":[{"type":"diff","path":"/w/a.txt"}]})",
        R"({"toolCallId":"1","title":"edit","kind":"edit","rawInput":{"filepath":"/w/a.txt"}})",
    };
    std::vector<testing::CursorAgentTurn> turns;
    for (auto const* call : calls)
        turns.push_back({ { askPermission(call) } });
    start({ .turns = std::move(turns) });
    // With this directory, "/w/a.txt" is expected as "a.txt".
    request.WorkingDirectory = "/w";
    for (auto const* call : calls) {
        auto handle = adapter->Start(context, request).value();
        EXPECT_THAT(waitFor(handle.Events, EventKind::approvalRequested).Data.Approval->Files, ElementsAre("a.txt"))
            << call;
        EXPECT_TRUE(adapter->Stop(context, "segment-1"));
    }
}

TEST_F(CursorRequests, AnswersSeveralQuestionsAtOnce)
{
    // The tool call "?" is unknown, so the request reaches the session only because it is the only
    // one. The second question has no id and a blank prompt, to bring out both fallbacks.
    start({ .turns = { { { { .request = "cursor/ask_question", .params = { R"({"toolCallId":"?","questions":[
                {"id":"colour","prompt":"Which colour?","options":[{"id":"r","label":"Red"}]},{"prompt":" "}]})" } } } } } });
    auto handle = adapter->Start(context, request).value();
    auto const first = *waitFor(handle.Events, EventKind::questionRequested).Data.Question;
    EXPECT_EQ(first.RequestID + first.Prompt + first.Options.at(0).Label, "colourWhich colour?Red");
    auto const second = *waitFor(handle.Events, EventKind::questionRequested).Data.Question;
    // The id is made of the request's id 0 and the question's position 2.
    EXPECT_EQ(second.RequestID + second.Prompt, "0-2Cursor needs more information.");

    // The blank answer is refused and the question stays open for the next call.
    EXPECT_EQ(errorText(adapter->ResolveQuestion(context, "segment-1", { "colour", " " })),
        "Cursor question answer is required");
    EXPECT_TRUE(adapter->ResolveQuestion(context, "segment-1", { "colour", " Red " }));
    EXPECT_EQ(waitFor(handle.Events, EventKind::questionResolved).Data.Question->Answer, "Red");
    // One of two answers is in, so the agent must not have a response yet.
    EXPECT_TRUE(lastResponse().isNull());
    EXPECT_TRUE(adapter->ResolveQuestion(context, "segment-1", { "0-2", "No" }));
    EXPECT_EQ(outline(readAllEvents(handle.Events)).back(), "status.changed completed");
    // Both answers arrive in one response, each in a list of its own. The keys are in sorted
    // order, not in the order of answering.
    EXPECT_EQ(json::encode(*lastResponse().find("result")),
        R"({"answers":{"0-2":{"answers":["No"]},"colour":{"answers":["Red"]}}})");
}

TEST_F(CursorRequests, AnswersEveryOtherRequestAtOnce)
{
    // These are a plan, a method that the adapter doesn't support, and a permission request whose
    // options can't be decoded.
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
        // The turn completes in each case, since even a refusal lets the agent go on.
        EXPECT_EQ(run().back().Data.Status, "completed");
        EXPECT_THAT(json::encode(lastResponse()), ::testing::HasSubstr(response));
    }
}

TEST_F(CursorRequests, WaitsUntilTheAgentHasEndedACancelledTurn)
{
    // After its request the agent waits for the file and only then sends an update, so the test
    // decides when the cancelled turn ends.
    start({ .turns
        = { { { askPermission(R"({"toolCallId":"1","title":"x","kind":"edit"})"), { .waitForFile = home / "go" },
            update(R"({"sessionUpdate":"tool_call","toolCallId":"1","kind":"edit"})") } } } });
    auto handle = adapter->Start(context, request).value();
    waitFor(handle.Events, EventKind::approvalRequested);
    // Stop blocks until the turn has ended, so it needs a thread of its own while the test goes
    // on.
    auto stopped = std::async(std::launch::async, [&] { return adapter->Stop(context, "segment-1"); });
    ASSERT_TRUE(agent->waitFor("session/cancel"));
    // Open requests are answered before the cancellation is sent, so this response is already
    // there once the agent has seen "session/cancel".
    EXPECT_EQ(json::encode(*lastResponse().find("result")), R"({"outcome":{"outcome":"cancelled"}})");
    // Still blocked, as the agent hasn't ended its turn. The file has to follow well within
    // cancelTimeout, after which Stop would no longer wait for the agent.
    EXPECT_EQ(stopped.wait_for(20ms), std::future_status::timeout);
    ASSERT_TRUE(createFile(home / "go", "", Access::Private));
    EXPECT_TRUE(stopped.get());
    // The late update still gives an event, because the session stays in the table until the
    // prompt call is over.
    EXPECT_THAT(outline(readAllEvents(handle.Events)), ElementsAre("tool.started", "status.changed cancelled"));
}

} // namespace
} // namespace zelvik::airuntime::cursor
