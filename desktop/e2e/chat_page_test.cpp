#include "e2e/test_environment.h"

#include "testing/fake_codex/fake_codex.h"
#include "testing/fake_model.h"

#include <csignal>
#include <gmock/gmock.h>

namespace zelvik {
namespace {

using ::testing::AllOf;
using testing::FakeModel;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::SizeIs;

class ChatPageTest : public ::testing::Test {
protected:
    ChatPageTest() { env.shell_program = testing::scripted_shell(); }

    void open_chat()
    {
        env.sign_in_before_start();
        env.start_shell();
        page.emplace(env.page());
        EXPECT_TRUE(page->shows("Recently changed"));
        page->click("Chat");
    }

    void send(std::string const& text, std::string_view button = "Send")
    {
        page->type_into("Message", text);
        page->click(button);
        EXPECT_TRUE(page->wait_until("location.search && document.querySelector('textarea')?.value === ''"));
    }

    void kill_bridge()
    {
        auto const bridges = env.processes("zelvik-bridge");
        ASSERT_THAT(bridges, SizeIs(1));
        kill(bridges.front().id, SIGKILL);
    }

    std::string transcript()
    {
        EXPECT_TRUE(page->wait_until("document.querySelector('.turns')"));
        return json::encode(page->evaluate("document.querySelector('.turns').innerText"));
    }

    std::string menus()
    {
        return json::encode(
            page->evaluate("[...document.querySelectorAll('select')].map((each) => each.ariaLabel).join()"));
    }

    static std::string last_request(FakeModel const& model)
    {
        auto const requests = model.requests();
        return requests.empty() ? "" : json::encode(requests.back().body);
    }

    testing::TestEnvironment env;
    std::optional<testing::BrowserPage> page;
    Path const models = env.home / "AppData/Local/Zelvik/data/models";
    Path const go_on = env.home / "go-on";
};

TEST_F(ChatPageTest, ALocalModelGetsTheHistoryAndWikiHitsAndSourcesOpenTheirDocument)
{
    FakeModel const speech(models / "speech.bin");
    FakeModel const second(models / "second.gguf");
    FakeModel const first(models / "first.gguf",
        { .responses = { { .steps = { { .content = "Use **your finger**. <img src=x>\n\n```py" },
                               { .content = "thon\nif dry: water()\n```" } } } } });
    open_chat();
    page->choose("Model", "first");
    EXPECT_EQ(menus(), R"("Provider,Model")");
    EXPECT_EQ(page->evaluate("document.querySelector('[aria-label=Model]').length"), 2) << "no speech model";

    send("When do the tomatoes need watering?");
    EXPECT_TRUE(page->wait_until("document.querySelector('pre .hljs-keyword')?.innerText === 'if'"));
    EXPECT_TRUE(page->shows("Use your finger. <img src=x>"));
    EXPECT_THAT(last_request(first), HasSubstr("The finger test decides"));

    page->click("Copy code");
    EXPECT_TRUE(page->shows("Copied"));
    page->type_into("Message", "Explain ");
    env.screen.press("ctrl+v");
    EXPECT_TRUE(page->wait_until("document.querySelector('textarea').value === 'Explain if dry: water()'"));

    page->choose("Model", "second");
    send(", please");
    EXPECT_TRUE(page->shows(testing::defaultModelAnswer));
    EXPECT_THAT(
        last_request(second), HasSubstr(R"(User: When do the tomatoes need watering?\n\nAssistant: Use **your)"));

    page->reload();
    page->click("Watering rota");
    EXPECT_TRUE(page->shows("The finger test decides"));
}

TEST_F(ChatPageTest, AnAnswerGoesOnAcrossAReloadAndIsThereAfterARestart)
{
    FakeModel const model(models / "chat.gguf",
        { .responses = { { .steps = { { .content = "Before, " }, { .waitForFile = go_on, .content = "after." } } } } });
    open_chat();
    send("Count");
    EXPECT_TRUE(page->shows("Before,"));
    page->type_into("Message", "A draft");
    page->reload();
    EXPECT_TRUE(page->shows("Answering…"));
    EXPECT_TRUE(page->wait_until("document.querySelector('textarea').value === 'A draft'"));
    ASSERT_TRUE(replaceFile(go_on, "", Access::Private));
    EXPECT_TRUE(page->shows("Copy answer"));
    auto const before = transcript();
    EXPECT_THAT(before, HasSubstr("Before, after."));

    env.screen.close_window("Zelvik");
    EXPECT_EQ(env.wait_for_exit().status, 0);
    env.expect_no_processes();
    open_chat();
    page->click("Count");
    EXPECT_EQ(transcript(), before);

    page->click("Remove from list");
    EXPECT_TRUE(page->shows("It can't be opened again."));
    page->click("Remove");
    page->reload();
    EXPECT_TRUE(page->shows("Your conversations will be listed here."));
}

TEST_F(ChatPageTest, AFailedOrCutOffAnswerCanBeTriedAgainAndARunningOneStopped)
{
    FakeModel const model(models / "chat.gguf",
        { .responses = { { .status = 500 }, { .steps = { { .content = "Second try" }, { .hang = true } } },
              { .steps = { { .content = "Third try" }, { .hang = true } } } } });
    open_chat();
    send("Hello");
    EXPECT_TRUE(page->shows("The model could not finish this answer."));
    page->click("Try again");
    EXPECT_TRUE(page->shows("Second try"));
    EXPECT_THAT(transcript(), Not(HasSubstr("could not finish")));

    kill_bridge();
    EXPECT_TRUE(page->shows("This answer was cut off."));
    page->click("Try again");
    EXPECT_TRUE(page->shows("Third try"));
    page->click("Stop");
    EXPECT_TRUE(page->shows("Stopped · chat"));
    send("Once more");
    EXPECT_TRUE(page->shows(testing::defaultModelAnswer));
}

TEST_F(ChatPageTest, PlansToolsApprovalsAndQuestionsAreShownAndAnsweredInPlace)
{
    open_chat();
    send("work");
    EXPECT_TRUE(page->shows("Allow shell?"));
    EXPECT_THAT(transcript(), AllOf(HasSubstr("Run the tests"), HasSubstr("shell · waits for you")));
    EXPECT_TRUE(page->shows("In " + env.home.path().native() + " Open"));

    // Other pages show that it waits, also after a reload.
    auto const badge = "document.querySelector('nav .badge')?.textContent === '1 waiting for you'";
    page->click("Documents");
    EXPECT_TRUE(page->shows("All spaces"));
    EXPECT_TRUE(page->wait_until(badge));
    page->reload();
    EXPECT_TRUE(page->wait_until(badge));
    page->resize(720, 480);
    page->click("Chat");
    EXPECT_TRUE(page->wait_until("document.querySelector('main header .badge')?.textContent === '1 waiting for you'"));
    page->click("Conversations");
    EXPECT_TRUE(page->shows("Waits for you"));
    page->click("work");
    page->click("Allow for this session");
    EXPECT_TRUE(page->shows("Received: ResolveApproval call:1 allow session."));
    EXPECT_TRUE(page->shows("Allowed for this session: shell"));

    page->reload();
    page->click("Short");
    EXPECT_TRUE(page->shows("Received: ResolveQuestion q1 Short."));
    EXPECT_TRUE(page->shows("1,200 tokens in · 34 tokens out"));
    EXPECT_TRUE(page->wait_until("!document.querySelector('nav .badge')"));
    EXPECT_THAT(transcript(), HasSubstr("shell · done"));
    EXPECT_EQ(page->evaluate("document.querySelector('.tools pre').textContent"), "make check\n\n<b>12 passed</b>");

    send("work"); // uses the same request ids
    page->click("Deny");
    EXPECT_TRUE(page->shows("Received: ResolveApproval call:1 deny once."));
    page->type_into("Your answer", "Medium");
    page->click("Documents");
    EXPECT_TRUE(page->shows("All spaces"));
    page->click("Chat");
    EXPECT_TRUE(page->wait_until("document.querySelector('[aria-label=\"Your answer\"]')?.value === 'Medium'"));
    page->click("Answer");
    EXPECT_TRUE(page->shows("Received: ResolveQuestion q1 Medium."));
}

TEST_F(ChatPageTest, ArabicSentencesRunFromRightToLeftAndCodeInThemFromLeftToRight)
{
    open_chat();
    send("احذف main فقط\n\n- احذف main بالخيار `-rf`");
    EXPECT_TRUE(page->shows("Copy answer"));
    // Whether the first text is shown on the left of the second one.
    page->evaluate(R"(window.isLeftOf = (selector, ...texts) => {
        const nodes = document.createTreeWalker(document.querySelector(selector), NodeFilter.SHOW_TEXT)
        while (!nodes.nextNode().data.includes(texts[0])) {}
        const [left, other] = texts.map((text) => {
            const range = new Range()
            const start = nodes.currentNode.data.indexOf(text)
            range.setStart(nodes.currentNode, start)
            range.setEnd(nodes.currentNode, start + text.length)
            return range.getBoundingClientRect().left
        })
        return left < other
    })");
    for (auto const* const place : { "h1", ".titles li span", ".message", ".rich-text > p", ".rich-text li" })
        EXPECT_EQ(page->evaluate(fmt::format("isLeftOf('{}', 'main', 'احذف')", place)), true) << place;
    EXPECT_EQ(page->evaluate("isLeftOf('.rich-text code', '-', 'rf')"), true);
}

TEST_F(ChatPageTest, PreparedOfficeFilesAreSavedWhereTheUserChoosesAlsoAfterAReload)
{
    open_chat();
    send("prepare files");
    EXPECT_TRUE(page->shows("The files are ready."));
    page->reload();
    EXPECT_TRUE(page->shows("Plan für 東京.docx"));
    std::pair<std::string, std::string> const files[]
        = { { "Word document", "plan.docx" }, { "spreadsheet", "sums.xlsx" }, { "presentation", "talk.pptx" } };
    for (std::size_t index = 0; auto const& [kind, name] : files) {
        auto const card = fmt::format("document.querySelectorAll('.turns .card')[{}]", index++);
        EXPECT_TRUE(page->wait_until(card));
        page->evaluate(card + ".querySelector('button').click()");
        env.screen.choose_file("Save " + kind, env.home / name);
        EXPECT_TRUE(page->wait_until(card + ".innerText.includes('Saved')"));
        EXPECT_TRUE(readFile(env.home / name).value_or("").starts_with("PK")) << name;
    }
}

TEST_F(ChatPageTest, ASteeredAnswerIsResumedAfterARestartOfTheBridge)
{
    open_chat();
    send("listen");
    EXPECT_TRUE(page->shows("Listening."));
    send("in French", "Steer");
    EXPECT_TRUE(page->shows("Received: Steer in French."));

    kill_bridge();
    EXPECT_TRUE(page->shows("Listening again."));
    page->reload();
    page->click("Stop");
    EXPECT_TRUE(page->shows("Stopped"));
    EXPECT_THAT(
        transcript(), HasSubstr(R"(Listening.\n\nin French\n\nReceived: Steer in French.\n\nListening again.)"));
}

TEST_F(ChatPageTest, ClosingTheWindowEndsAnAnswerOnlyIfTheUserChoosesSo)
{
    open_chat();
    send("listen");
    EXPECT_TRUE(page->shows("Listening."));
    env.screen.close_window("Zelvik");
    env.screen.type_at_once("Zelvik is still working", " "); // presses the button that has the focus
    EXPECT_TRUE(page->shows("Answering…"));

    env.screen.close_window("Zelvik");
    env.screen.type_at_once("Zelvik is still working", "\t");
    env.screen.press("Return");
    EXPECT_EQ(env.wait_for_exit().status, 0);
}

TEST_F(ChatPageTest, TheViewFollowsAnAnswerUntilTheUserScrollsUpAndReturnsToItFromAnotherPage)
{
    open_chat();
    send("endless");
    EXPECT_TRUE(page->wait_until("(window.view = document.querySelector('.viewport'))?.scrollTop > 1000"));
    page->evaluate("window.position = view.scrollTop -= 100");
    EXPECT_TRUE(page->wait_until("view.scrollHeight > position + 3000"));
    EXPECT_EQ(page->evaluate("view.scrollTop < position + 100"), true);
    page->click("Go to the end");
    EXPECT_TRUE(page->wait_until("view.scrollTop > position + 2000"));

    page->click("Documents");
    EXPECT_TRUE(page->shows("All spaces"));
    page->click("Chat");
    page->click("Stop");
    EXPECT_TRUE(page->shows("Stopped"));
}

TEST_F(ChatPageTest, ChoicesReachTheProviderAndCanChangeInMidConversation)
{
    FakeModel const model(models / "chat.gguf");
    open_chat();
    page->choose("Provider", "Signed-out agent (not ready)");
    EXPECT_TRUE(page->shows("You are not signed in to it. Open Assistants"));
    EXPECT_EQ(page->evaluate("document.querySelector('.composer button')"), nullptr);

    page->choose("Provider", "Scripted agent");
    EXPECT_EQ(menus(), R"("Provider,Model,What the model may do")");
    send("One");
    EXPECT_TRUE(page->shows("One on model-a, effort '', posture ask, tools chat:general, started, without history."));
    send("Two");
    EXPECT_TRUE(page->shows("Two on model-a, effort '', posture ask, tools chat:general, resumed, without history."));

    page->choose("Model", "Model B");
    page->choose("Effort", "Effort: high");
    send("Three");
    EXPECT_TRUE(
        page->shows("Three on model-b, effort 'high', posture ask, tools chat:general, started, with history."));
    page->choose("What the model may do", "Ask about unknown commands");
    send("Four");
    EXPECT_TRUE(
        page->shows("Four on model-b, effort 'high', posture auto, tools chat:general, started, with history."));

    page->choose("Provider", "On-device model");
    send("Five");
    EXPECT_TRUE(page->wait_until("document.querySelectorAll('.turn footer button').length === 5"));
    EXPECT_THAT(last_request(model), AllOf(HasSubstr("User: One"), HasSubstr("Assistant: Four on")));
    auto const before = transcript();
    page->reload();
    EXPECT_EQ(transcript(), before);
}

TEST_F(ChatPageTest, AHalfWrittenMessageKeepsWhatWasChosenForItAndTheNextOneBeginsWithoutIt)
{
    FakeModel const model(models / "chat.gguf");
    open_chat();
    page->choose("Provider", "Scripted agent");
    send("One");
    EXPECT_TRUE(page->shows("One on model-a"));
    page->click("New conversation");
    EXPECT_TRUE(page->shows("What would you like to know?"));
    page->choose("What the model may do", "Full access");
    page->type_into("Message", "Two");

    page->click("One");
    EXPECT_TRUE(page->shows("One on model-a"));
    page->choose("Provider", "On-device model"); // and new conversations begin with it
    send("And you?");
    EXPECT_TRUE(page->shows(testing::defaultModelAnswer));
    // Opens the new conversation, and leaves it before its draft has been read.
    page->evaluate(R"((async () => {
        const [create, one] = document.querySelectorAll('.browse a')
        const field = document.querySelector('textarea')
        create.click()
        await new Promise((resolve) => new MutationObserver(() =>
            document.querySelector('textarea') !== field && resolve()
        ).observe(document.body, { childList: true, subtree: true }))
        one.click()
    })())");
    EXPECT_TRUE(page->shows("One on model-a"));

    page->reload();
    page->click("New conversation");
    EXPECT_TRUE(page->wait_until("document.querySelector('textarea')?.value === 'Two'"));
    page->click("Send");
    EXPECT_TRUE(page->shows("Two on model-a, effort '', posture auto-outward"));
    page->click("New conversation");
    EXPECT_TRUE(page->shows("What would you like to know?"));
    send("Three");
    EXPECT_TRUE(page->shows("Three on model-a, effort '', posture ask"));
}

TEST_F(ChatPageTest, TheLegacyGenerationKeepsItsMessagesInThePage)
{
    env.shell_environment = { "ZELVIK_AI_RUNTIME_GENERATION=legacy" };
    FakeModel const model(models / "chat.gguf",
        { .responses = { { .steps = { { .toolName = "zelvik_search", .toolArguments = R"({"query":"soil"})" } } },
              { .steps = { { .toolName = "create_word_document",
                    .toolArguments = R"({"name":"Rota.docx","spec":{"sections":[{"heading":"Mondays"}]}})" } } },
              { .steps = { { .content = "In the morning." } } },
              { .steps = { { .content = "Because" }, { .hang = true } } } } });
    open_chat();
    send("tomatoes");
    EXPECT_TRUE(page->shows("Copy answer"));
    EXPECT_THAT(transcript(),
        AllOf(HasSubstr("zelvik_search · done"), HasSubstr("In the morning."), HasSubstr("Watering rota")));

    send("Why?");
    EXPECT_TRUE(page->shows("Because"));
    EXPECT_THAT(last_request(model), HasSubstr("In the morning."));
    page->reload();
    EXPECT_THAT(transcript(), AllOf(HasSubstr("In the morning."), HasSubstr("Because"), HasSubstr("Stopped")));
    page->click("Save…");
    env.screen.choose_file("Save Word document", env.home / "rota.docx");
    EXPECT_TRUE(page->shows("Saved"));
}

TEST_F(ChatPageTest, ChatNeedsASignInAndAMessageThatIsRefusedStaysInTheField)
{
    FakeModel const model(models / "chat.gguf");
    env.cloud.script("/ai-runtime/offline-grant", { .status = 503, .times = 1 });
    env.start_shell();
    page.emplace(env.page());
    EXPECT_TRUE(page->shows("Welcome to Zelvik"));
    page->click("Chat");
    EXPECT_TRUE(page->shows("Sign in to chat"));
    auto const timeout = Context::background().withTimeout(std::chrono::seconds(30));
    ASSERT_TRUE(run(timeout, env.shell_command({ env.sign_in_link() })));
    EXPECT_TRUE(page->shows("A link filled in this form"));
    page->click("Sign in");
    EXPECT_TRUE(page->shows("Recently changed"));

    page->click("Chat");
    page->type_into("Message", "Hello");
    page->click("Send");
    EXPECT_TRUE(page->shows("The Zelvik service has a problem."));
    page->click("Send");
    EXPECT_TRUE(page->shows(testing::defaultModelAnswer));
    EXPECT_THAT(last_request(model), HasSubstr("Hello"));
}

TEST_F(ChatPageTest, WithoutAModelTheChatAndTheDoctorSayWhatToDo)
{
    env.shell_program = testing::built_shell();
    open_chat();
    EXPECT_TRUE(page->shows("Install an on-device model to use local AI. Open Models"));
    page->click("Start");
    EXPECT_TRUE(page->shows("To chat, install an on-device model.")) << "the hosted model can't be used here";
    page->evaluate("document.querySelector('summary').click()");
    EXPECT_TRUE(page->shows("needs setup or sign-in. Open guided AI setup"));

    FakeModel const model(models / "chat.gguf");
    page->click("Chat");
    EXPECT_TRUE(page->shows("The program llama-server was not found. Open Models"));
    std::filesystem::create_directory_symlink(testing::fakeEnginesFolder() / "cpu", env.home / "bin");
    page->click("Start");
    page->click("Check again");
    EXPECT_TRUE(page->shows("On-device model is ready."));
}

TEST_F(ChatPageTest, AfterAFailureThePageSaysWhatTheToolLacks)
{
    env.shell_program = testing::built_shell();
    testing::FakeCodex const codex(env.home / "bin", { .turns = { { .steps = { { .crash = true } } } } });
    open_chat();
    EXPECT_TRUE(page->wait_until("document.querySelector('[aria-label=Provider]')?.value === 'codex-desktop'"));
    ASSERT_TRUE(removeAll(codex.program()));
    send("Hello");
    EXPECT_TRUE(page->shows("Codex is not ready. The program was not found. Open Assistants"));
}

TEST_F(ChatPageTest, AProviderIsNotCalledUnreadyWhileItAnswers)
{
    env.shell_program = testing::built_shell();
    auto const engines = env.home / "bin";
    std::filesystem::create_directory_symlink(testing::fakeEnginesFolder() / "cpu", engines);
    FakeModel const model(models / "chat.gguf",
        { .responses
            = { { .steps = { { .content = "Water" }, { .waitForFile = go_on, .content = " them today." } } } } });
    open_chat();
    send("Do the tomatoes need water?");
    EXPECT_TRUE(page->shows("Water"));
    std::filesystem::remove(engines);
    page->evaluate("window.dispatchEvent(new Event('focus'))"); // the page asks the bridge again
    EXPECT_TRUE(page->wait_until(
        "document.querySelector('[aria-label=Provider]').selectedOptions[0].text === 'On-device model (not ready)'"));
    EXPECT_EQ(page->evaluate("document.querySelector('.bottom .notice')"), nullptr);

    ASSERT_TRUE(createFile(go_on, "", Access::Private));
    EXPECT_TRUE(page->shows("Water them today."));
    EXPECT_TRUE(page->shows("On-device model is not ready. The program llama-server was not found."));
}

TEST_F(ChatPageTest, ClosingTheWindowDoesNotEndAnAnswerWithoutAQuestion)
{
    FakeModel const model(models / "first.gguf",
        { .responses
            = { { .steps = { { .content = "Water" }, { .waitForFile = go_on, .content = " them today." } } } } });
    open_chat();
    send("Do the tomatoes need water?");
    EXPECT_TRUE(page->shows("Water"));
    env.screen.close_window("Zelvik");
    env.screen.close_window("Zelvik is still working"); // closing the question keeps the answer
    ASSERT_TRUE(createFile(go_on, "", Access::Private));
    EXPECT_TRUE(page->shows("Water them today."));

    EXPECT_TRUE(page->wait_until(R"(zelvik.invoke('bridge_get_port').then((port) =>
        fetch(`http://127.0.0.1:${port}/activity`)).then((reply) => reply.json()).then(({ running }) => !running))"));
    env.screen.close_window("Zelvik");
    EXPECT_EQ(env.wait_for_exit().status, 0);
}

// Earlier versions kept them in localStorage, where the browser engine has room for 5 MB.
TEST_F(ChatPageTest, MoreConversationsThanLocalStorageHoldsLeaveRoomForMessagesAndDrafts)
{
    open_chat();
    EXPECT_TRUE(page->shows("Your conversations will be listed here."));
    EXPECT_GT(testing::fill_local_storage(*page), 1000);
    page->reload();
    EXPECT_TRUE(page->shows("Show more"));
    EXPECT_EQ(page->evaluate("Object.keys(localStorage).filter((key) => key.startsWith('chat:')).length"), 0);

    send("One more");
    EXPECT_TRUE(page->shows("One more on model-a"));
    page->fill_disk(true);
    page->type_into("Message", "And another");
    EXPECT_TRUE(page->shows("Text that you have not sent or saved is lost when this page closes. The disk is full."));
    page->click("Send");
    EXPECT_TRUE(page->wait_until("document.querySelector('.bottom').innerText.startsWith('The disk is full.')"));
    page->fill_disk(false);
    send("");
    EXPECT_TRUE(page->shows("And another on model-a"));
    EXPECT_TRUE(page->wait_until("!document.querySelector('.notice.bad')"));

    page->type_into("Message", "Typed a moment before the window closes");
    env.screen.close_window("Zelvik");
    EXPECT_EQ(env.wait_for_exit().status, 0);

    open_chat();
    EXPECT_TRUE(page->shows("Earlier"));
    page->click("One more");
    EXPECT_TRUE(page->shows("One more on model-a"));
    EXPECT_TRUE(
        page->wait_until("document.querySelector('textarea').value === 'Typed a moment before the window closes'"));
}

} // namespace
} // namespace zelvik
