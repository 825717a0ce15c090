#include "services/airuntime/adapters/claude/helper_transport.h"

#include "testing/error_text.h"

#include <future>
#include <gmock/gmock.h>

namespace zelvik::airuntime::claude {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using testing::errorText;
using ::testing::HasSubstr;

struct HelperTransportTest : ::testing::Test {
    // Runs a shell script as the helper. Its functions: reply ID FIELDS and event SEGMENT SESSION FIELDS.
    std::unique_ptr<Transport> start(std::string_view script)
    {
        constexpr std::string_view functions = R"(
            reply() { printf '{"type":"response","id":"%s",%s}' "$1" "$2"; }
            event() { printf '{"type":"event","segmentId":"%s","nativeSessionRef":"%s","event":{%s}}' "$1" "$2" "$3"; }
        )";
        Command const command { .program = "sh", .arguments = { "-c", fmt::format("{}\n{}", functions, script) } };
        return startManagedClaudeTransport(command, [this](auto line) {
            log.push(context, std::string(line));
        }).value();
    }

    std::vector<std::string> readTypes(NativeSession const& session)
    {
        std::vector<std::string> types;
        while (auto event = session.Events->pop(context))
            types.push_back(event->Type + event->Status);
        return types;
    }

    Context const context = Context::background().withTimeout(20s);
    Queue<std::string> log { 100 };
};

TEST_F(HelperTransportTest, WritesEveryKeyOfARequest)
{
    auto const helper = start(R"(
        while read -r line; do echo "$line" >&2; id=$((id + 1)); reply $id '"ok":true,"nativeSessionRef":"n"'; done)");
    ASSERT_TRUE(helper->Start(context, { .SegmentID = "s", .WorkingDirectory = "/w", .Input = "Hi" }));
    EXPECT_EQ(log.pop(context).value(),
        R"({"attachments":null,"cwd":"/w","id":"1","input":"Hi","instructions":"","model":"","nativeSessionRef":"",)"
        R"("op":"start","permissionPosture":"","reasoningEffort":"","response":{},"segmentId":"s"})");
    NativeRequest const request {
        .SegmentID = "t",
        .ResumeSessionID = "r",
        .Unattended = true,
        .Attachments = { { "image", "image/png", "AA==" } },
        .Response = { .Format = "json" },
        .MCPServers = { { "zelvik", { "stdio", "bridge", { "--mode" } } } },
        .Environment = { { "CI", "1" } },
    };
    ASSERT_TRUE(helper->Resume(context, request));
    auto const line = log.pop(context).value();
    EXPECT_THAT(line, HasSubstr(R"("attachments":[{"kind":"image","mediaType":"image/png","data":"AA=="}])"));
    EXPECT_THAT(line, HasSubstr(R"("environment":{"CI":"1"})"));
    EXPECT_THAT(line, HasSubstr(R"("mcpServers":{"zelvik":{"type":"stdio","command":"bridge","args":["--mode"]}})"));
    EXPECT_THAT(line, HasSubstr(R"("nativeSessionRef":"r","op":"resume")"));
    EXPECT_THAT(line, HasSubstr(R"("response":{"format":"json"})"));
    EXPECT_THAT(line, HasSubstr(R"("unattended":true)"));

    ASSERT_TRUE(helper->ResolvePermission(context, "n", { "p", "allow", "once" }));
    EXPECT_EQ(log.pop(context).value(),
        R"({"decision":"allow","id":"3","nativeSessionRef":"n","op":"permission.resolve","requestId":"p","scope":"once"})");
}

TEST_F(HelperTransportTest, MatchesRepliesByTheirId)
{
    auto const helper = start(R"sh(
        answer() {
            id=$(echo "$1" | sed 's/.*"id":"\([0-9]*\)".*/\1/')
            case $1 in
            *describe*) reply $id '"ok":true,"info":{"version":"2.1","models":[{"id":"a","label":"A"}]}' ;;
            *interrupt*) reply $id '"ok":false,"error":{"code":"busy","message":"later"}' ;;
            *) reply $id '"ok":false' ;;
            esac
        }
        read -r first; read -r second
        reply 99 '"ok":true'; echo '{"type":"news"}'; answer "$second"; answer "$first"
        while read -r line; do answer "$line"; done)sh");
    auto described = std::async(std::launch::async, [&] { return helper->Describe(context); });
    EXPECT_EQ(errorText(helper->Interrupt(context, "n")), "busy: later");
    EXPECT_EQ(described.get().value().Models.at(0).Label, "A");
    EXPECT_EQ(errorText(helper->Steer(context, "n", "more")), "managed Claude helper request failed");
}

TEST_F(HelperTransportTest, DeliversASessionsEventsUntilItsLastOne)
{
    // More events than the queue holds come before the reply, which names another session than they do.
    auto const helper = start(R"(
        read -r line
        for i in $(seq 200); do event s n '"type":"progress"'; done
        event other n '"type":"progress"'
        reply 1 '"ok":true,"nativeSessionRef":"m"'
        event s n '"type":"status","status":"running"'
        event s n '"type":"status","status":" Completed"'
        event s n '"type":"progress"'
        read -r line; reply 2 '"ok":true'
        read -r line; reply 3 '"ok":true,"nativeSessionRef":" "'
        read -r line)");
    auto const session = helper->Start(context, { .SegmentID = "s" }).value();
    EXPECT_EQ(session.ID, "n");
    auto const types = readTypes(session);
    ASSERT_EQ(types.size(), 202u);
    EXPECT_THAT(
        std::vector(types.end() - 3, types.end()), ElementsAre("progress", "statusrunning", "status Completed"));
    EXPECT_TRUE(helper->Describe(context)); // its reply comes after the late event, which would name the next session
    EXPECT_EQ(errorText(helper->Start(context, { .SegmentID = "s" })), "managed Claude helper returned no session");
}

TEST_F(HelperTransportTest, StopEndsTheSessionEvenIfNobodyReadsItsEvents)
{
    auto const helper = start(R"(
        read -r line; reply 1 '"ok":true,"nativeSessionRef":"n"'
        for i in $(seq 1000); do event s n '"type":"progress"'; done
        read -r line; reply 2 '"ok":false'; read -r line)");
    auto const session = helper->Start(context, { .SegmentID = "s" }).value();
    EXPECT_EQ(errorText(helper->Start(context, { .SegmentID = "s" })), "managed Claude session is already active");
    EXPECT_EQ(errorText(helper->Stop(context, "n")), "managed Claude helper request failed");
    EXPECT_TRUE(session.Events->closed());
}

TEST_F(HelperTransportTest, StopsASessionThatItsCallerGaveUpOn)
{
    auto const helper = start("while read -r line; do echo \"$line\" >&2; done");
    EXPECT_TRUE(helper->Start(context.withTimeout(10ms), { .SegmentID = "s" }).error().is(Cause::DeadlineExceeded));
    EXPECT_THAT(log.pop(context).value(), HasSubstr("start"));
    EXPECT_EQ(log.pop(context).value(), R"({"id":"2","nativeSessionRef":"","op":"stop","segmentId":"s"})");
}

TEST_F(HelperTransportTest, EverythingFailsOnceTheHelperHasEnded)
{
    for (auto const* ending :
        { "exit", "echo rubbish; sleep 30", "echo '{\"type\":\"response\",\"id\":7}'; sleep 30" }) {
        SCOPED_TRACE(ending);
        auto const helper = start(
            fmt::format("read -r line; reply 1 '\"ok\":true,\"nativeSessionRef\":\"n\"'; read -r line; {}", ending));
        auto const session = helper->Start(context, { .SegmentID = "s" }).value();
        EXPECT_TRUE(helper->Describe(context).error().is(errHelperEnded));
        EXPECT_TRUE(session.Events->pop(context).error().is(Cause::Closed));
        EXPECT_TRUE(helper->Start(context, { .SegmentID = "s" }).error().is(errHelperEnded));
        EXPECT_TRUE(helper->Close());
        EXPECT_TRUE(helper->Close());
        EXPECT_TRUE(helper->Describe(context).error().is(errHelperClosed));
    }
    EXPECT_EQ(errorText(startManagedClaudeTransport({}, nullptr)), "managed Claude helper command is required");
}

TEST_F(HelperTransportTest, CloseReleasesWaitingCallsAndKillsWhatTheHelperStarted)
{
    auto const helper = start("setsid sleep 1000 & echo $! >&2; sleep 1000");
    int const grandchild = std::stoi(log.pop(context).value());
    auto waiting = std::async(std::launch::async, [&] { return helper->Describe(context); });
    EXPECT_EQ(waiting.wait_for(20ms), std::future_status::timeout);
    ASSERT_TRUE(helper->Close());
    EXPECT_TRUE(waiting.get().error().is(errHelperEnded));
    while (!argumentsOf(grandchild).empty() && !context.ended())
        std::this_thread::sleep_for(1ms);
    EXPECT_FALSE(context.ended());
}

} // namespace
} // namespace zelvik::airuntime::claude
