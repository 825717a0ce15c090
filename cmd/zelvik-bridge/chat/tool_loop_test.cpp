#include "chat/test_chat.h"
#include "chat/tool_calls.h"

namespace zelvik::chat {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::StartsWith;

constexpr char noResponse[] = "No response was generated. Please try again.";
constexpr char executing[] = R"(tool_call {"name":"echo","status":"executing"})";
constexpr char complete[] = R"(tool_call {"name":"echo","status":"complete"})";

testing::ModelResponse says(std::string text)
{
    return { .steps = { { .content = std::move(text) } } };
}

testing::ModelResponse callsEcho(std::string arguments = "{}")
{
    return { .steps = { { .toolName = "echo", .toolArguments = std::move(arguments) } } };
}

class ToolLoop : public testing::TestChat {
protected:
    std::vector<std::string> stream() { return eventsOf(send(chatRequest())); }
    void limitTurns(int turns)
    {
        configure([&](Config& settings) { settings.max_tool_turns = turns; });
    }
};

TEST_F(ToolLoop, RunsCallsInIndexOrderAndSendsTheirResultsBack)
{
    script({ { .steps = { { .reasoning = "hidden", .content = "Looking. ", .data = "not JSON" },
                   { .toolName = "other", .toolIndex = 1 },
                   { .toolName = "echo", .toolArguments = R"({"query":"in several fragments"})", .toolIndex = 0 } } },
        says("Found.") });
    EXPECT_THAT(stream(),
        ElementsAre("Looking. ", executing, complete, HasSubstr("other"), HasSubstr("other"), "Found.", "[DONE]"));
    EXPECT_THAT(sentMessages(1, 2),
        ElementsAre(
            R"({"content":"Looking. ","role":"assistant","tool_calls":[)"
            R"({"function":{"arguments":"{\"query\":\"in several fragments\"}","name":"echo"},"id":"call_0","type":"function"},)"
            R"({"function":{"arguments":"{}","name":"other"},"id":"call_1","type":"function"}]})",
            R"({"content":"{\"query\":\"in several fragments\"}","role":"tool","tool_call_id":"call_0"})",
            R"({"content":"error: other is broken","role":"tool","tool_call_id":"call_1"})"));
    EXPECT_THAT(log.take(), IsEmpty());
}

TEST_F(ToolLoop, DropsTheCallsOfTheLastTurnAndAsksOnceMoreWithoutTools)
{
    limitTurns(1);
    script({ callsEcho(), callsEcho(), says("Final.") });
    EXPECT_THAT(stream(), ElementsAre(executing, complete, "Final.", "[DONE]"));
    EXPECT_THAT(toolsOffered(), ElementsAre(true, true, false));
    EXPECT_EQ(sentMessages(2, 0), sentMessages(1, 0));
}

TEST_F(ToolLoop, RunsToolsInFiveTurnsByDefault)
{
    limitTurns(-1);
    script(std::vector(13, callsEcho()));
    auto const events = stream();
    EXPECT_THAT(std::span(events).subspan(10), ElementsAre(noResponse, "[DONE]"));
    EXPECT_EQ(echo.calls, 5);

    EXPECT_THAT(send(chatRequest("")).body, HasSubstr(noResponse));
    EXPECT_EQ(echo.calls, 10);
    EXPECT_EQ(model->requests().size(), 13u) << "a buffered chat has no final-answer request";
}

TEST_F(ToolLoop, AProposalOrAnArtifactCountsAsAResponse)
{
    std::string const both = R"({"editProposal":true,"generatedArtifact":true})";
    script({ callsEcho(both), {}, callsEcho(R"({"editProposal":"true"})"), {} });
    EXPECT_THAT(
        stream(), ElementsAre(executing, "edit_proposal " + both, "generated_artifact " + both, complete, "[DONE]"));
    EXPECT_THAT(stream(), ElementsAre(executing, complete, noResponse, "[DONE]"));
}

TEST_F(ToolLoop, CutArgumentsAreNeitherRunNorSentBack)
{
    testing::ModelResponse const calls { .steps
        = { { .toolName = "echo", .toolArguments = R"({"title":"A","body":"cu)" },
            { .toolName = "echo", .toolArguments = "" } } };
    script({ calls, says("Sorry."), calls, says("Sorry.") });
    for (std::size_t const request : { 1, 3 }) {
        echo.calls = 0;
        EXPECT_THAT(send(request == 1 ? chatRequest() : chatRequest("")).body, HasSubstr("Sorry."));
        EXPECT_EQ(echo.calls, 1) << "only the call with empty arguments";
        EXPECT_THAT(sentMessages(request, 2),
            ElementsAre(::testing::ContainsRegex(R"("arguments":"\{\}".*"arguments":"\{\}")"),
                HasSubstr("error: could not parse arguments for echo: "), HasSubstr(R"("content":"{}")")));
    }
}

TEST_F(ToolLoop, ALongToolResultIsCutToWhatFits)
{
    auto const longCall = callsEcho(fmt::format(R"({{"text":"{}"}})", std::string(60'000, 'x')));
    for (auto const* options : { R"("stream":true,)", "" }) {
        model.emplace(home / "models/small.gguf",
            testing::ModelScript { .responses = { longCall, longCall, says("Found.") }, .contextBytes = 70'000 });
        EXPECT_THAT(send(chatRequest(options)).body, HasSubstr("Found."));
        models.existingManager()->StopAll();
        auto const last = model->requests().back().body;
        EXPECT_LT(json::encode(last).size(), 70'000 + 20'000) << "with the arguments";
        EXPECT_THAT(json::encode(last), HasSubstr("The rest was left out"));
        std::filesystem::remove(testing::requestsFileOf(model->path()));
    }
}

TEST_F(ToolLoop, AnAnswerThatIsCutOffSaysSo)
{
    testing::ModelResponse const half { .steps = { { .content = "Half" } }, .finishReason = "length" };
    script({ half, half });
    std::string const note(llmserver::cutOffNote);
    EXPECT_THAT(stream(), ElementsAre("Half", note, "[DONE]"));
    EXPECT_THAT(send(chatRequest("")).body, HasSubstr("Half\\n\\n*(The answer is cut off"));
}

TEST_F(ToolLoop, AFailureAfterTheFirstResponseIsLoggedAndEndsTheStream)
{
    struct Case {
        std::vector<testing::ModelResponse> responses;
        std::vector<std::string> events;
        std::string logged;
    };
    testing::ModelResponse const overloaded { .status = 503, .body = " busy\n" };
    Case const cases[] = {
        { { { .steps = { { .content = "Cut", .toolName = "echo", .error = "out of memory" } } } }, { "Cut", "[DONE]" },
            "turn 0 stream error: llama-server reported an error: out of memory" },
        { { { .body = "error: {\"code\":400,\"message\":\"too long\"}\n\n" } }, { "[DONE]" },
            "turn 0 stream error: llama-server reported an error: too long" }, // before September 2025
        { { says(std::string(1 << 20, 'x')) }, { "[DONE]" }, "turn 0 stream error: a line of the event stream" },
        { { { .steps = { { .content = "Cut", .crash = true } } } }, { "Cut", "[DONE]" }, "turn 0 stream error: " },
        { { callsEcho(), overloaded }, { executing, complete, "[DONE]" }, "turn 1 HTTP 503: busy\n" },
        { { callsEcho(), callsEcho(), overloaded }, { executing, complete, noResponse, "[DONE]" },
            "final-answer HTTP 503: busy\n" },
        { { callsEcho(), callsEcho(), { .steps = { { .error = "failed" } } } }, { executing, complete, "[DONE]" },
            "final-answer stream error: " },
    };
    std::vector<testing::ModelResponse> all;
    for (auto const& one : cases)
        all.insert(all.end(), one.responses.begin(), one.responses.end());
    script(all);
    limitTurns(1);
    for (auto const& [responses, events, logged] : cases) {
        SCOPED_TRACE(logged);
        EXPECT_EQ(stream(), events);
        EXPECT_THAT(log.take(), ElementsAre(StartsWith("[local-llm] tool-loop " + logged)));
        if (!responses[0].steps.empty() && responses[0].steps[0].crash) {
            ASSERT_TRUE(model->waitForRunningServers(0));
        }
    }
    EXPECT_TRUE(models.toolSupport.modelSupportsTools("small"));
}

TEST_F(ToolLoop, AClientThatLeavesCancelsTheRequestAndGetsNoEnd)
{
    script({ { .steps = { { .content = "Start", .hang = true } } } });
    auto const endpoint
        = models.ensureRunning(context, *models.findInstalledModel("small"), llmserver::serverMode::Chat);
    Cancellation client(context);
    std::vector<std::string> frames;
    auto const leaveAtFirstFrame = [&](std::string frame) {
        frames.push_back(std::move(frame));
        client.cancel();
    };
    EXPECT_TRUE(runToolLoop(client.context(), tools, { .baseURL = endpoint.value().BaseURL }, leaveAtFirstFrame, log));
    EXPECT_THAT(frames, ElementsAre(generation::contentChunkFrame("Start")));
    EXPECT_THAT(log.take(), ElementsAre(StartsWith("tool-loop turn 0 stream error: ")));
}

TEST(ToolResultText, JoinsTheTextItemsOrEncodesTheWholeResult)
{
    std::pair<char const*, char const*> const cases[] = {
        { R"({"content":[{"text":"a"},{"text":1},{"text":"b\n"}]})", "a\nb" },
        { R"({"content":[]})", "" },
        { R"({"content":["a"]})", R"({"content":["a"]})" },
        { R"({"ok":true})", R"({"ok":true})" },
    };
    for (auto const& [result, text] : cases)
        EXPECT_EQ(toolResultText(*json::decode(result)), text);
}

} // namespace
} // namespace zelvik::chat
