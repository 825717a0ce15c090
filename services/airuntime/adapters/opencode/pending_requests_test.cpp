#include "services/airuntime/adapters/opencode/test_adapter.h"

namespace zelvik::airuntime::opencode {
namespace {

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
    EXPECT_EQ(approval.WorkingDirectory, "/home/me/repo");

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

TEST_F(OpencodeAdapterTest, NamesAFileOutsideTheProject)
{
    server.setScript([this](Turn& turn) {
        server.send("permission.asked",
            json::Object { { "id", "per_1" }, { "sessionID", turn.session }, { "permission", "external_directory" },
                { "patterns", json::Array { "/etc/*" } },
                { "metadata", json::Object { { "filepath", "/etc/hosts" }, { "parentDir", "/etc" } } } });
        (void)turn.nextSteering();
    });
    auto const adapter = make();
    auto handle = adapter->Start(context, request).value();
    EXPECT_THAT(next(handle, "approval.requested").Approval->Paths, ElementsAre("/etc/hosts"));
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

TEST_F(OpencodeAdapterTest, AllowsByItselfOnlyWhenNobodyIsThere)
{
    server.setScript([](Turn& turn) { turn.say(turn.runCommand("make")); });
    struct Case {
        char const* profile;
        char const* posture;
        char const* access;
        bool asks;
    };
    for (auto const& [profile, posture, access, asks] : {
             Case { "chat", "ask", "", true },
             Case { "chat", "auto-outward", "", true }, // the caller knows the rules
             Case { "structured", "auto", "read-only", true },
             Case { "structured", "auto", "workspace-write", false },
         }) {
        request.Profile = profile;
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

} // namespace
} // namespace zelvik::airuntime::opencode
