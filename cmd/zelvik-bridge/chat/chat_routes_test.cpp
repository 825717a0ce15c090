/*
 * Drives the chat routes end to end against a scripted model server and a fake cloud. Each test
 * scripts the model's replies in order, sends requests, and then compares the events or the error
 * with what the model was really sent. Together they pin down the order of the checks, what is
 * passed on to the model, and the fallback for models that refuse tools.
 */
#include "chat/test_chat.h"

namespace zelvik::chat {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::StartsWith;

// The fallback depends on this text, not on the status alone: a 500 with the body "no" is reported
// as a plain error below.
testing::ModelResponse const refusal { .status = 500, .body = "tools param requires --jinja" };
testing::ModelResponse const answer { .steps = { { .content = "Descale it." } } };
auto const sources = StartsWith("grounding_sources ");

class ChatRoute : public testing::TestChat {
protected:
    ChatRoute() { add({ { 1, "Kettle", "kettle" } }); }

    // "<status> <error>"
    std::string errorOf(http::Request request)
    {
        auto const reply = send(std::move(request));
        return fmt::format("{} {}", reply.status(), json::decode(reply.body).value().textAt("error"));
    }
    std::string post(std::string body) { return errorOf({ "POST", "/v1/chat/completions", std::move(body) }); }
};

TEST_F(ChatRoute, ChecksARequestInOrder)
{
    // Models are disabled from the start, so the 405 and 400 replies prove that those checks come
    // before the 403.
    configure([](Config& settings) { settings.local_models_disabled = true; });
    EXPECT_EQ(errorOf({ "GET", "/v1/chat/completions" }), "405 POST only");
    // The last body is valid JSON, but its two quotes take it two bytes over the limit of 4 << 20.
    for (auto const& body :
        std::vector<std::string> { "", "{", R"({"stream":"yes"})", '"' + std::string(4 << 20, 'x') + '"' })
        EXPECT_THAT(post(body), StartsWith("400 parse request: "));
    EXPECT_EQ(post("{}"), "400 model field required");
    EXPECT_EQ(errorOf(chatRequest()), "403 local models are disabled on this device");

    configure([](Config& settings) { settings.local_models_disabled = false; });
    EXPECT_THAT(errorOf(chatRequest()), StartsWith("404 model \"small\" not installed"));
    testing::FakeModel const bad(home / "models/bad.gguf", { .exitStatus = 1 });
    EXPECT_THAT(post(R"({"model":"bad"})"), StartsWith("500 spawn llama-server: "));

    script({});
    EXPECT_THAT(post(R"({"model":"small","messages":{}})"), StartsWith("400 parse messages: "));
    // The server is already up, so the messages are parsed after the model has been started.
    EXPECT_EQ(model->runningServers(), 1);
    models.Shutdown();
    EXPECT_EQ(errorOf(chatRequest()), "503 local model manager unavailable");
}

TEST_F(ChatRoute, StreamsTheSourcesAndTheAnswerWithoutSavingIt)
{
    script({ answer });
    // The blank conversation ID counts as none, which selects the plain stream instead of the
    // saved one.
    auto const reply = send(chatRequest(R"("stream":true,"conversation_id":" ","temperature":2,"tools":[],)"));
    EXPECT_THAT(eventsOf(reply), ElementsAre(sources, "Descale it.", "[DONE]"));
    EXPECT_EQ(reply.headers.get("Content-Type"), "text/event-stream");
    EXPECT_FALSE(reply.headers.has("X-Zelvik-Bridge-Owns-Persistence"));
    EXPECT_THAT(cloud.requests(), IsEmpty());

    // The client's temperature is dropped, and its empty tool list gives way to the bridge's own
    // tools.
    auto const sent = model->requests().at(0).body;
    EXPECT_FALSE(sent.find("temperature"));
    EXPECT_THAT(json::encode(*sent.find("tools")), HasSubstr("echo"));
}

TEST_F(ChatRoute, ABufferedAnswerIsOneCompletionAndIsNeverSaved)
{
    // The second reply has no choices, which must give a 502 and not an empty answer.
    script({ answer, { .body = R"({"choices":[]})" } });
    auto const reply = send(chatRequest(R"("conversation_id":"7",)"));
    EXPECT_EQ(reply.body,
        R"({"choices":[{"finish_reason":"stop","index":0,"message":{"content":"Descale it.","role":"assistant"}}]})"
        "\n");
    EXPECT_FALSE(reply.headers.has("X-Zelvik-Bridge-Owns-Persistence"));
    EXPECT_THAT(cloud.requests(), IsEmpty());
    EXPECT_EQ(errorOf(chatRequest("")), "502 llama-server: malformed completion");
}

TEST_F(ChatRoute, AModelThatRefusesToolsIsAskedWithoutThemFromThenOn)
{
    // Three replies for two chats: the first chat uses the refusal and the retry, the second needs
    // one request.
    script({ refusal, answer, answer });
    // The sources come twice because the route sends them before the model is asked and the retry
    // sends them again.
    EXPECT_THAT(eventsOf(send(chatRequest())), ElementsAre(sources, sources, "Descale it.", "[DONE]"));
    EXPECT_THAT(log.take(), ElementsAre("[local-llm] small lacks tool support; degrading to grounding-only\n"));
    EXPECT_THAT(eventsOf(send(chatRequest())), ElementsAre(sources, "Descale it.", "[DONE]"));
    EXPECT_THAT(toolsOffered(), ElementsAre(true, false, false));
    EXPECT_THAT(sentMessages(0, 0)[0], HasSubstr("zelvik_search"));
    // The retry's prompt is rebuilt, so that it does not mention a tool that is no longer offered.
    EXPECT_THAT(sentMessages(1, 0)[0], Not(HasSubstr("zelvik_search")));
}

TEST_F(ChatRoute, ABufferedChatRetriesWithoutToolsAndTheSameMessages)
{
    // The third reply meets a request that offered no tools, so there is nothing left to drop and
    // the refusal is reported as an error. Unlike the stream, the buffered retry keeps its
    // messages unchanged.
    script({ refusal, answer, refusal });
    EXPECT_THAT(send(chatRequest("")).body, HasSubstr("Descale it."));
    EXPECT_EQ(sentMessages(1, 0), sentMessages(0, 0));
    EXPECT_EQ(errorOf(chatRequest("")), "502 llama-server HTTP 500: " + refusal.body);
    EXPECT_THAT(toolsOffered(), ElementsAre(true, false, false));
}

TEST_F(ChatRoute, AFailedSecondAttemptIsReportedInTheStream)
{
    script({ refusal, { .status = 500, .body = "no" } });
    EXPECT_THAT(eventsOf(send(chatRequest())),
        ElementsAre(sources, sources, R"(error {"error":"llama-server HTTP 500: no"})", "[DONE]"));
}

TEST_F(ChatRoute, APromptThatIsTooLongIsNoRefusalOfTools)
{
    // A context this small makes any prompt here too long.
    model.emplace(home / "models/small.gguf", testing::ModelScript { .contextBytes = 100 });
    EXPECT_THAT(eventsOf(send(chatRequest())),
        ElementsAre(sources, StartsWith(R"(error {"error":"This text is too long for this model. )"), "[DONE]"));
    EXPECT_THAT(errorOf(chatRequest("")), StartsWith("502 This text is too long for this model. "));
    // Two requests for two chats, both with tools: the error caused no retry and did not mark the
    // model as lacking tools.
    EXPECT_THAT(toolsOffered(), ElementsAre(true, true));
}

} // namespace
} // namespace zelvik::chat
