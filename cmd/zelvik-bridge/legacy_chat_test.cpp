// The legacy chat through the built daemon, with a fake llama-server and the sample cloud.

#include "test_program.h"
#include "testing/cloud.h"
#include "testing/fake_model.h"
#include "testing/sample_workspace.h"

#include <future>

namespace zelvik {
namespace {

using namespace std::chrono_literals;
using testing::Daemon;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::StartsWith;

// The tests start the daemon as a process of its own and talk to it over HTTP. They share a
// signed-in account, conversation 7 and one model file, which the fake model and the daemon both
// find below the data folder.
class LegacyChat : public testing::Program {
protected:
    // The variable selects the generation of the chat. An empty one leaves the legacy chat off.
    Command daemonCommand(std::string const& generation = "legacy") const
    {
        auto daemon = command({ "--mode", "daemon" });
        daemon.environment.push_back("ZELVIK_AI_RUNTIME_GENERATION=" + generation);
        daemon.environment.push_back("LLAMA_DIR=" + testing::fakeEnginesFolder().string());
        return daemon;
    }

    void signIn(Daemon const& daemon) const
    {
        json::Object const account { { "api_base", cloud.base() }, { "access_token", cloud.token },
            { "tenant_id", workspace.tenantId } };
        // A failed assertion only leaves this function; the test that called it goes on.
        ASSERT_EQ(daemon.send("POST", "/auth", json::encode(account)).status, 200);
    }

    // Returns the whole event stream, so it blocks until the answer has ended. It is static so
    // that std::async can call it with the daemon alone.
    static std::string askInConversation(Daemon const& daemon)
    {
        std::string const body = R"({"model":"small","stream":true,"conversation_id":"7",
            "messages":[{"role":"user","content":"tomatoes"}]})";
        return daemon.send("POST", "/v1/chat/completions", body).body;
    }

    testing::Workspace const workspace = testing::readSampleWorkspace().value();
    // Made from the workspace, which therefore has to be declared first.
    testing::Cloud cloud { workspace };
    Path const modelPath = data / "models/small.gguf";
};

TEST_F(LegacyChat, HasNoRoutesUnlessItIsSelected)
{
    Daemon const daemon(daemonCommand(""));
    for (char const* path : { "/v1/chat/completions", "/chat/active", "/chat/attach", "/chat/stop" })
        EXPECT_EQ(daemon.send("GET", path).status, 404) << path;
}

TEST_F(LegacyChat, AnswersFromTheWikiWithItsToolsAndSavesTheAnswer)
{
    // The first response calls two tools and the second one is the answer, so the daemon has to
    // run the tools and ask the model again.
    testing::FakeModel const model(modelPath,
        { .responses = {
              { .steps = { { .toolName = "zelvik_search", .toolArguments = R"({"query":"tomatoes"})" },
                    { .toolName = "create_word_document",
                        .toolArguments = R"({"name":"Rota.docx","spec":{"sections":[{"heading":"Rota"}]}})" } } },
              { .steps = { { .content = "Water " }, { .content = "them." } } },
          } });
    Daemon const daemon(daemonCommand());
    signIn(daemon);
    // Syncs before the question, so that the search has pages to find.
    ASSERT_EQ(daemon.send("POST", "/sync").status, 200);

    auto const stream = askInConversation(daemon);
    // The sources come before any part of the answer.
    EXPECT_THAT(stream, StartsWith("event: grounding_sources\n"));
    EXPECT_THAT(stream, HasSubstr("event: generated_artifact\n"));
    EXPECT_THAT(stream, EndsWith("\"them.\"}}]}\n\ndata: [DONE]\n\n"));
    // The second request shows what the model learned: message 0 holds the page that was found for
    // the question, and message 3, after the question and the tool calls, holds the result of the
    // search.
    auto const messages = *model.requests().at(1).body.find("messages")->array();
    EXPECT_THAT(std::string(messages.at(0).textAt("content")), HasSubstr("## Watering rota"));
    EXPECT_THAT(std::string(messages.at(3).textAt("content")), HasSubstr("Watering rota"));
    // The pieces "Water " and "them." are saved as one text.
    EXPECT_THAT(cloud.requests("/chat/7/append").at(0).body, HasSubstr(R"("Content":"Water them.","Model":"small")"));
    EXPECT_THAT(daemon.send("GET", "/chat/attach?conversationId=7").body, HasSubstr("Water them."));
}

TEST_F(LegacyChat, AnAnswerInterruptedByShutdownIsSentAfterTheNextStart)
{
    // The model says "Half" and then hangs, so only the shutdown can end this answer.
    testing::FakeModel const model(
        modelPath, { .responses = { { .steps = { { .content = "Half", .hang = true } } } } });
    // The cloud gives no reply, so the answer can't be saved before the daemon exits.
    cloud.script("/chat/7/append", { .sent = testing::Cloud::Script::Nothing });
    {
        Daemon daemon(daemonCommand());
        signIn(daemon);
        // Asked on another thread, since the call does not return while the model hangs. The
        // future waits for that thread when it is destroyed, which happens before the daemon it
        // refers to is destroyed.
        auto const asking = std::async(std::launch::async, askInConversation, std::cref(daemon));
        auto const limit = Context::background().withTimeout(20s);
        // Terminating earlier could leave no text to save.
        while (!daemon.send("GET", "/chat/active?conversationId=7").body.contains("Half"))
            ASSERT_TRUE(limit.sleep(5ms));
        daemon.process().terminate();
        EXPECT_EQ(daemon.waitForExit(), 0);
        EXPECT_TRUE(model.waitForRunningServers(0));
    }

    // Counts the attempts of the first daemon. If there was one, the check below waits for a
    // second request and reads the one at index 1.
    auto const before = cloud.requests("/chat/7/append").size();
    cloud.script("/chat/7/append", {});
    // Nobody signs in again, so the new daemon has to send the answer with what the first one left
    // behind.
    Daemon const restarted(daemonCommand());
    EXPECT_THAT(cloud.waitForRequests("/chat/7/append", before + 1).at(before).body, HasSubstr(R"("Content":"Half")"));
}

} // namespace
} // namespace zelvik
