#include "services/airuntime/adapters/codex/message_router.h"

#include "services/airuntime/adapters/codex/test_codex_adapter.h"

namespace zelvik::airuntime::codex {
namespace {

TEST_F(CodexAdapterTest, SurfacesApprovalsWithTheirPathsAndAnswersThem)
{
    CodexStep const change { .method = "item/started",
        .params = { { "item",
            json::decode(R"({"type":"fileChange","id":"f1","changes":[{"path":"/repo/a","kind":{"type":"update",
                "move_path":"/repo/.git/hooks/x"}}]})")
                .value() } } };
    CodexStep const approval { .method = "item/fileChange/requestApproval",
        .params = { { "itemId", "f1" }, { "reason", "Needs /home/me" }, { "command", "token=x make" } },
        .request = true };
    CodexStep const question { .method = "item/tool/requestUserInput",
        .params
        = { { "itemId", "q1" }, { "questions", json::Array { Object { { "id", "q" }, { "question", "Why?" } } } } },
        .request = true };
    start({ .turns = { { .steps = { change, approval, question } } } });
    auto first = run(codexRequest());
    auto const asked = *next(first, EventKind::approvalRequested).Approval;
    EXPECT_EQ(json::encode(asked),
        R"({"requestId":"0","action":"file change","reason":"Needs local path",)"
        R"("command":"token=[redacted] make","supportsSession":true,"files":["/repo/a","/repo/.git/hooks/x"]})");
    EXPECT_EQ(asked.FullCommand, "token=x make");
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

TEST_F(CodexAdapterTest, SurfacesTheApprovalsOfASubAgentAndInterruptsItToo)
{
    auto const item = [](std::string_view json) { return json::decode(json).value(); };
    auto const ofChild = [](Object params) {
        params.insert({ { "threadId", "child" }, { "turnId", "child-turn" } });
        return params;
    };
    start({ .turns
        = { { .steps
            = {
                { .waitForFile = home / "go",
                    .method = "item/completed",
                    .params = { { "item", item(R"({"type":"subAgentActivity","id":"s","agentThreadId":"child"})") } } },
                { .method = "turn/started", .params = ofChild({}) },
                { .method = "item/agentMessage/delta", .params = ofChild({ { "delta", "not for the user" } }) },
                { .method = "item/started",
                    .params = ofChild(
                        { { "item", item(R"({"type":"fileChange","id":"f","changes":[{"path":"/etc/x"}]})") } }) },
                { .method = "item/fileChange/requestApproval",
                    .params = ofChild({ { "itemId", "f" } }),
                    .request = true },
                { .method = "warning", .params = { { "message", "answered" } } },
                { .hang = true },
            } } } });
    auto handle = run(codexRequest());
    createFile("go");
    auto const asked = *next(handle, EventKind::approvalRequested).Approval;
    EXPECT_THAT(asked.Paths, ElementsAre("/etc/x"));
    EXPECT_TRUE(adapter->ResolveApproval(context, "segment-1", { asked.RequestID, "deny" }));
    EXPECT_EQ(next(handle, EventKind::progressUpdated).Summary, "answered");

    EXPECT_TRUE(adapter->Interrupt(context, "segment-1"));
    EXPECT_THAT(outline(readAllEvents(handle.Events)), ElementsAre("status.changed interrupted"));
    auto const interrupts = tool->messages("turn/interrupt");
    ASSERT_EQ(interrupts.size(), 2u);
    EXPECT_EQ(json::encode(interrupts[0].params), R"({"threadId":"child","turnId":"child-turn"})");
}

} // namespace
} // namespace zelvik::airuntime::codex
