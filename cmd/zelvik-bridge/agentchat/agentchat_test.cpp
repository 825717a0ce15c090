#include "agentchat/test_agentchat.h"

namespace zelvik::agentchat {
namespace {

using namespace std::chrono_literals;
using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::StartsWith;

using AgentChatTest = testing::TestAgentChat;

TEST_F(AgentChatTest, ClaudeCodeAnswersAndContinuesItsSession)
{
    add({ { 5, "Kettle", "The kettle is in the red cupboard." } });
    script(R"(printf '%s\n' "$@" >>$HOME/arguments
cat >$HOME/prompt
echo "In the red cupboard."
echo "Behind the tea." >&2
env | grep ^ZELVIK_CONVERSATION_ID)");
    auto const reply = send(question());
    EXPECT_THAT(eventsOf(reply),
        ::testing::UnorderedElementsAre(R"(status {"message":"Starting Claude..."})", "In the red cupboard.\n",
            "Behind the tea.\n", "ZELVIK_CONVERSATION_ID=7\n", "[DONE]"));
    EXPECT_THAT(reply.body, StartsWith("event: status\n"));
    EXPECT_EQ(reply.headers.get("X-Zelvik-Conversation-Id"), "7");
    EXPECT_EQ(reply.headers.get("X-Zelvik-Bridge-Owns-Persistence"), "1");
    EXPECT_THAT(saved(), ElementsAre(StartsWith("7 cli:claude ")));

    auto const prompt = [&] { return readFile(fakeTools.home() / "prompt").value(); };
    EXPECT_THAT(prompt(), HasSubstr("The kettle is in the red cupboard."));
    EXPECT_THAT(prompt(), HasSubstr("Conversation so far:\n\nUser: Where is the kettle?\n\nRespond to"));
    auto const first = readFile(fakeTools.home() / "arguments").value();
    EXPECT_THAT(first, Not(HasSubstr("ettle"))) << "every user of the computer can read a command line";
    auto const session = std::string(first.substr(first.find("--session-id\n") + 13, 36));

    ask({ { "Messages", userSays("And the tea?") } });
    auto const second = readFile(fakeTools.home() / "arguments").value().substr(first.size());
    EXPECT_THAT(second, StartsWith("-p\n--resume\n" + session + "\n"));
    EXPECT_EQ(prompt(), "And the tea?");

    ask({ { "ReasoningEffort", "high" } });
    EXPECT_THAT(readFile(fakeTools.home() / "arguments").value().substr(first.size() + second.size()),
        Not(HasSubstr("--resume")))
        << "another effort is another session";
}

TEST_F(AgentChatTest, CodexAnswersWithItsFinalMessageOnly)
{
    script("", R"(echo "$@" >>$HOME/arguments
ls -A >>$HOME/files
echo '{"type":"item.started","item":{"type":"mcp_tool_call","tool":"zelvik_search"}}'
echo 'a warning' >&2
cat >$answer)");
    auto const image = [](std::string_view name, bool historical) {
        return json::Object { { "Name", name }, { "ContentType", "image/png" },
            { "Data", crypto::base64("\x89PNG\r\n\x1a\n") }, { "Historical", historical } };
    };
    json::Object const request { { "Cli", "CODEX " }, { "DisableGrounding", true }, { "ReasoningEffort", "Disabled" },
        { "Images", json::Array { image("old", true), image("new", false) } } };
    EXPECT_THAT(ask(request),
        ElementsAre(R"(status {"message":"Inspecting the relevant Zelvik content..."})",
            EndsWith("User: Where is the kettle?\n\nRespond to the most recent user message above."), "[DONE]"));
    EXPECT_THAT(filesInChatFolder(), IsEmpty());
    auto const files = readFile(fakeTools.home() / "files").value();
    EXPECT_THAT(files, AllOf(HasSubstr(".zelvik-mcp-context-"), HasSubstr("codex-last-message-")));

    EXPECT_THAT(ask(request), Contains("Where is the kettle?")) << "the thread knows the rest";
    auto const calls = readFile(fakeTools.home() / "arguments").value();
    auto const secondCall = calls.substr(calls.find('\n') + 1);
    auto const imagesOf = [](std::string_view call) {
        return text::split(text::replaceAll(std::string(call), "--image", "\n"), '\n').size() - 1;
    };
    EXPECT_EQ(imagesOf(text::firstLine(calls)), 2u);
    EXPECT_EQ(imagesOf(text::firstLine(secondCall)), 1u) << "the thread has seen the old image";
    EXPECT_THAT(secondCall, EndsWith("-- 01990000-0000-7000-8000-000000000001 -\n"));
    EXPECT_THAT(calls, Not(HasSubstr("reasoning")));
}

TEST_F(AgentChatTest, ALongAnswerArrivesWhole)
{
    script("seq 1 20000");
    auto const events = ask();
    ASSERT_EQ(events.size(), 20001u);
    EXPECT_EQ(events[19999], "20000\n");
}

TEST_F(AgentChatTest, AFailureIsExplainedAndStartsAFreshSession)
{
    struct {
        char const* script;
        std::vector<std::string> events;
    } const cases[] = {
        // As Claude Code does when it is signed out.
        { "echo 'Not logged in · Please run /login'; exit 1",
            { "Not logged in · Please run /login\n",
                R"(error {"code":"cli_auth","detail":"Not logged in · Please run /login\nexit status 1","error":"The assistant did not return )"
                R"(a response. Please try again.","hint":"You may need to sign in to the CLI again. Open the terminal to )"
                R"(re-authenticate."})",
                "[DONE]" } },
        { "",
            { R"(error {"code":"cli_error","detail":"","error":"The assistant did not return a response. Please try again.",)"
              R"("hint":"The assistant could not complete. Open the terminal to see what the CLI reported."})",
                "[DONE]" } },
    };
    for (auto const& [failing, events] : cases) {
        script("echo ok");
        ask();
        script(failing);
        EXPECT_EQ(ask(), events);
        EXPECT_THAT(fakeTools.calls("claude"), Contains(HasSubstr("--resume")));
        script("for a; do [ \"$a\" != --resume ] || echo resumed; done; echo ok");
        EXPECT_THAT(ask(), ElementsAre("ok\n", "[DONE]"));
    }
    EXPECT_THAT(saved(), Contains("7 cli:claude Not logged in · Please run /login\n")) << "what was printed is kept";
}

TEST_F(AgentChatTest, RefusesWhatItCannotAnswer)
{
    script("", "");
    json::Object const image { { "ContentType", "image/png" } };
    auto const images = [&](std::size_t count) { return json::Array(count, image); };
    struct {
        json::Object request;
        std::string reply;
    } const cases[] = {
        { { { "Execution", json::Object { { "ProtocolVersion", 1 } } } }, "400 unsupported bridge protocol version" },
        { { { "Cli", "Cursor" }, { "Images", images(11) } }, "400 unsupported cli: cursor (expected claude or codex)" },
        { { { "Images", images(1) } }, "400 direct image input is supported for Codex CLI chat only" },
        { { { "Cli", "codex" }, { "Images", images(11) }, { "Messages", nullptr } },
            "400 too many images: maximum 10" },
        { { { "Messages",
              json::Array { json::Object { { "Role", "user" }, { "Content", " \n" } },
                  json::Object { { "Role", "assistant" }, { "Content", "Hi" } } } } },
            "400 at least one user message is required" },
        { { { "OpenRouterBaseURL", "https://models.example" } }, "400 OpenRouter execution credential is incomplete" },
        { { { "OpenRouterBaseURL", "https://models.example" }, { "OpenRouterSealedKey", "eA==" } },
            "400 could not open the OpenRouter execution credential" },
    };
    auto const refusal = [&](json::Object const& request) {
        auto const reply = send(question(request));
        return fmt::format("{} {}", reply.status(), json::decode(reply.body).value_or(json::Value()).textAt("error"));
    };
    for (auto const& [request, reply] : cases)
        EXPECT_EQ(refusal(request), reply);
    EXPECT_EQ(send({ "GET", "/code-agent/chat" }).status(), 405);
    EXPECT_THAT(send({ "POST", "/code-agent/chat", "{" }).body, StartsWith(R"({"error":"bad JSON: )"));

    fakeTools.remove("claude");
    launcher.resetCLILaunchCache();
    EXPECT_EQ(refusal({}), "400 claude CLI not found on PATH or in WSL. Install it and ensure it is signed in.");
    agentChat.stop();
    EXPECT_EQ(refusal({ { "Cli", "codex" } }), "503 the bridge is stopping");
    EXPECT_THAT(fakeTools.calls("claude"), Not(Contains(StartsWith("-p"))));
}

TEST_F(AgentChatTest, ImagesThatCannotBeUsedEndTheTurnBeforeItStarts)
{
    script("", "cat >$answer");
    ask({ { "Cli", "codex" } });
    auto const calls = fakeTools.calls("codex").size();
    json::Object const image { { "Name", "a" }, { "ContentType", "image/png" }, { "Data", "R0lGODlh" } };
    EXPECT_THAT(ask({ { "Cli", "codex" }, { "Images", json::Array { image } } }),
        ElementsAre(HasSubstr(R"("code":"input","detail":"could not prepare Codex image input: image \"a\" content is )"
                              R"(image/gif, not image/png")"),
            "[DONE]"));
    EXPECT_EQ(fakeTools.calls("codex").size(), calls);
    EXPECT_THAT(ask({ { "Cli", "codex" } }), Contains("Where is the kettle?")) << "the session is kept";
}

TEST_F(AgentChatTest, GoesOnAfterItsClientHasLeft)
{
    script("echo One; while [ ! -e $HOME/gate ]; do sleep 0.01; done; echo two");
    Cancellation client(context);
    auto request = question();
    request.context = client.context();
    auto asking = std::async(std::launch::async, [&] { return eventsOf(send(request)); });
    EXPECT_TRUE(waitForText("One\n"));
    client.cancel();
    asking.get();

    auto attached = std::async(std::launch::async, [&] {
        return eventsOf(send({ "GET", "/chat/attach?conversationId=7" }));
    });
    EXPECT_TRUE(eventually([&] { return live()->hasSubscribers(); }));
    EXPECT_TRUE(createFile(fakeTools.home() / "gate", "", Access::Private));
    EXPECT_THAT(attached.get(), ElementsAre("One\n", "two\n", "[DONE]"));
    EXPECT_THAT(saved(), ElementsAre("7 cli:claude One\ntwo\n"));
}

TEST_F(AgentChatTest, AStoppedAnswerIsSavedAndAReplacedOneIsNot)
{
    script("echo One; exec sleep 1000");
    auto stopped = askInBackground();
    EXPECT_TRUE(waitForText("One\n"));
    EXPECT_TRUE(generations.registry.cancel("7"));
    EXPECT_THAT(stopped.get(), ElementsAre("One\n", "[DONE]"));
    EXPECT_THAT(saved(), ElementsAre("7 cli:claude One\n"));

    auto replaced = askInBackground();
    EXPECT_TRUE(waitForText("One\n"));
    script("echo Whole");
    EXPECT_THAT(ask(), ElementsAre("Whole\n", "[DONE]"));
    EXPECT_THAT(replaced.get(), ElementsAre("One\n", "[DONE]"));
    EXPECT_THAT(saved(), ElementsAre("7 cli:claude One\n", "7 cli:claude Whole\n"));
}

TEST_F(AgentChatTest, ASilentToolIsStopped)
{
    script("exec sleep 1000");
    auto asking = askInBackground();
    for (int tick = 1; tick <= 21; ++tick) {
        EXPECT_EQ(turnClock.waitForSleeper(), 15s);
        turnClock.advance(15s);
    }
    auto const events = asking.get();
    ASSERT_EQ(events.size(), 22u);
    EXPECT_EQ(events[0], R"(status {"message":"Claude is working - 15 seconds elapsed"})");
    EXPECT_EQ(events[19], R"(status {"message":"Claude is working - 300 seconds elapsed"})");
    EXPECT_THAT(events[20], HasSubstr("The assistant stopped responding. Please try again."));
}

TEST_F(AgentChatTest, AnAnswerHasATimeLimit)
{
    script("exec sleep 1000");
    auto impatient = dependencies;
    impatient.timeLimit = 50ms;
    AgentChat limited(impatient);
    api::RouteTable table;
    limited.registerRoutes(table);
    auto request = question();
    http::RecordedReply reply;
    table.serve(request, reply);
    EXPECT_THAT(reply.body, HasSubstr("The assistant timed out before responding. Please try again."));
    limited.stop();
}

TEST_F(AgentChatTest, CompletionModeBelongsToNoConversation)
{
    script("echo \"$@\"");
    auto const reply = send(question({ { "Mode", " Complete " } }));
    EXPECT_THAT(reply.body, HasSubstr("--tools "));
    EXPECT_THAT(reply.body, Not(HasSubstr("session")));
    EXPECT_THAT(reply.headers.get("X-Zelvik-Conversation-Id"), StartsWith("cli-chat-"));
    EXPECT_FALSE(reply.headers.has("X-Zelvik-Bridge-Owns-Persistence"));
    EXPECT_THAT(saved(), IsEmpty());
}

TEST_F(AgentChatTest, ABuildersToolGetsANonceForOneTurn)
{
    script("echo $ZELVIK_TOOL_FEATURE $ZELVIK_TOOL_SITE_ID $ZELVIK_CONVERSATION_ID; echo $ZELVIK_TOOL_NONCE; "
           "while [ ! -e $HOME/gate ]; do sleep 0.01; done");
    auto asking = askInBackground({ { "Feature", "site" }, { "SiteID", 4 }, { "ConversationID", "draft" } });
    auto const answer = [&] {
        auto const generation = generations.registry.get("draft");
        return generation ? generation->contentString() : "";
    };
    EXPECT_TRUE(eventually([&] { return answer().size() == 13 + 49; })) << answer();
    EXPECT_THAT(answer(), StartsWith("site 4 draft\n"));
    auto const nonce = answer().substr(13, 48);
    EXPECT_TRUE(nonces.validLocalToolNonce("draft", nonce));
    EXPECT_TRUE(createFile(fakeTools.home() / "gate", "", Access::Private));
    asking.get();
    EXPECT_FALSE(nonces.validLocalToolNonce("draft", nonce));
}

TEST_F(AgentChatTest, NothingIsLeftAfterAShutdown)
{
    script("echo $CLAUDE_CONFIG_DIR; sleep 1000 & sleep 1000");
    auto const sealed = testing::sealFor(sealKey, R"({"token":"secret"})");
    json::Object const credential { { "SchemaVersion", 1 }, { "AdapterID", "claude-code" },
        { "Format", "claude.credentials-json.v1" }, { "SealedPayload", sealed } };
    json::Object const execution { { "ProtocolVersion", 2 },
        { "Agent", json::Object { { "AdapterID", "claude-code" }, { "Credential", credential } } } };
    auto asking = askInBackground({ { "Execution", execution } });
    EXPECT_TRUE(eventually([&] { return live() && live()->contentString().ends_with("\n"); }));
    Path const folder(text::trim(live()->contentString()));
    EXPECT_EQ(readFile(folder / ".credentials.json").value_or(""), R"({"token":"secret"})");

    agentChat.stop();
    EXPECT_THAT(asking.get(), Contains("[DONE]"));
    EXPECT_FALSE(std::filesystem::exists(folder.parent_path()));
    for (auto const& process : ownProcesses())
        EXPECT_NE(environmentOf(process.id, "HOME"), fakeTools.home()) << process.program;
    EXPECT_EQ(column("SELECT content FROM pending_messages").size(), 1u) << "the text so far is saved later";
}

} // namespace
} // namespace zelvik::agentchat
