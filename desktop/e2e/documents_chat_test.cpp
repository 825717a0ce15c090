#include "e2e/test_environment.h"

#include "testing/script.h"

#include <gmock/gmock.h>

namespace zelvik {
namespace {

using ::testing::HasSubstr;

// Asks about a document, with coding tools that are shell scripts.
class DocumentsChatTest : public ::testing::Test {
protected:
    // `answer` is shell code for all calls but those about the version and the sign-in.
    void add_tool(std::string const& name, std::string_view answer) const
    {
        EXPECT_TRUE(removeAll(bin / name));
        testing::addProgram(bin / name,
            fmt::format("PATH=$PATH:/usr/bin:/bin\ncase \"$*\" in\n--version) echo 2.1.224; exit;;\n"
                        "'auth status') echo '{{\"loggedIn\": true}}'; exit;;\n'login status') echo 'Logged in using "
                        "ChatGPT' >&2; exit;;\n"
                        "app-server) exit 1;;\nesac\n{}",
                answer));
    }

    void open_document()
    {
        env.sign_in_before_start();
        env.start_shell();
        page.emplace(env.page());
        EXPECT_TRUE(page->shows("Recently changed"));
        page->click("Documents");
        EXPECT_TRUE(page->shows("Choose a document")); // the start page has a search too
        page->type_into("Search", "tomatoes");
        page->click("Watering rota");
        page->click("Ask about this document");
    }

    void ask(std::string const& question)
    {
        EXPECT_TRUE(
            page->wait_until("[...document.querySelectorAll('button')].some((each) => each.innerText === 'Send')"));
        page->type_into("Message", question);
        page->click("Send");
    }

    testing::TestEnvironment env;
    std::optional<testing::BrowserPage> page;
    Path const bin = env.home / "bin";
    Path const go_on = env.home / "go-on";
};

TEST_F(DocumentsChatTest, CodexAnswersAndItsProposalIsAddedToTheDocument)
{
    // Proposes the edit as Codex does: through Zelvik's MCP server, which it starts.
    add_tool("codex",
        fmt::format(R"(for argument; do
    case $argument in mcp_servers.zelvik.args=*) context=${{argument%\"]}} context=${{context##*\"}};; esac
    [ "$previous" != --output-last-message ] || answer=$argument
    previous=$argument
done
cat >"$HOME/prompt"
echo '{{"type":"item.started","item":{{"type":"mcp_tool_call","tool":"zelvik_search"}}}}'
until [ -e "$HOME/go-on" ]; do sleep 0.05; done
printf '%s\n' '{{"jsonrpc":"2.0","id":1,"method":"tools/call","params":{{"name":"propose_edit","arguments":{{"op":"insert","content":"## Slugs\n\nCollect them **at dusk**.","explanation":"Slugs were missing."}}}}}}' |
    '{}' --mode stdio --mcp-context "$context" >/dev/null 2>&1
echo 'Use the <b>finger test</b>, and see [the rota](/documents/4).' >"$answer")",
            (testing::built_shell().parent_path() / "zelvik-bridge").native()));
    open_document();
    ask("When do I water?");
    EXPECT_TRUE(page->shows("Inspecting the relevant Zelvik content..."));
    page->click("Chat");
    EXPECT_TRUE(page->wait_until("location.pathname === '/chat'"));
    page->click("Documents");
    EXPECT_TRUE(page->shows("Recently changed"));
    page->evaluate("history.go(-2)");
    EXPECT_TRUE(page->shows("When do I water?"));
    EXPECT_TRUE(createFile(go_on, "", Access::Private));

    EXPECT_TRUE(page->shows("Use the <b>finger test</b>"));
    EXPECT_THAT(readFile(env.home / "prompt").value_or(""), HasSubstr("The finger test decides"));
    EXPECT_TRUE(page->shows("Slugs were missing."));
    page->click("Add to the end of the document");
    EXPECT_TRUE(
        page->wait_until("document.querySelector('.reader article')?.innerText.includes('Collect them at dusk.')"));
    EXPECT_TRUE(page->shows("Added to the document"));
}

TEST_F(DocumentsChatTest, AFileThatCodexPreparesIsSavedAlsoAfterAReload)
{
    add_tool("codex",
        fmt::format(R"sh(context=$(printf '%s\n' "$@" | sed -n 's/^mcp_servers.zelvik.args=.*"\(.*\)"]$/\1/p')
echo '{{"jsonrpc":"2.0","id":1,"method":"tools/call","params":{{"name":"create_word_document","arguments":{{"name":"Rota.docx","spec":{{"sections":[{{"heading":"Mondays"}}]}}}}}}}}' |
    '{}' --mode stdio --mcp-context "$context" >/dev/null 2>&1)sh",
            (testing::built_shell().parent_path() / "zelvik-bridge").native()));
    open_document();
    ask("As a file, please");
    EXPECT_TRUE(page->shows("Rota.docx"));
    page->reload();
    page->click("Save Rota.docx");
    env.screen.choose_file("Save Word document", env.home / "Rota 28.12.2026");
    EXPECT_TRUE(page->shows("Add the ending, such as .docx, to the name."));
    page->click("Save Rota.docx");
    env.screen.choose_file("Save Word document", env.home / "Rota 28.12.2026.docx");
    EXPECT_TRUE(page->shows("Saved"));
    EXPECT_TRUE(readFile(env.home / "Rota 28.12.2026.docx").value_or("").starts_with("PK"));
}

TEST_F(DocumentsChatTest, AnAnswerSurvivesAReloadAndIsReplaced)
{
    add_tool("claude", R"(echo 'First, **look**.'
echo $$ >"$HOME/tool"
until [ -e "$HOME/go-on" ]; do sleep 0.05; done
echo 'Then water.')");
    open_document();
    ask("What is first?");
    EXPECT_TRUE(page->shows("First, look."));
    page->reload();
    EXPECT_TRUE(page->shows("First, look."));
    EXPECT_TRUE(createFile(go_on, "", Access::Private));
    EXPECT_TRUE(page->shows("Then water."));

    EXPECT_TRUE(removeAll(go_on));
    ask("And then?");
    page->type_into("Message", "Or first?");
    page->click("Ask instead");
    EXPECT_TRUE(page->shows("Stopped · Claude Code"));
    EXPECT_TRUE(createFile(go_on, "", Access::Private));
    EXPECT_TRUE(page->wait_until("document.body.innerText.match(/Then water/g)?.length === 2"));
}

TEST_F(DocumentsChatTest, LongWordsWrapAndAddedTextIsAParagraphOfItsOwn)
{
    std::string const word
        = "Rindfleischetikettierungsüberwachungsaufgabenübertragungsgesetzesentwurfsbegründungsanlage";
    open_document();
    page->click("Close");
    page->click("New");
    page->type_into("Title", word + word);
    page->type_into("Text", fmt::format("{0}{0}\n\n- {0}{0}\n\n| a | b |\n| - | - |\n| 1 | 2 |", word));
    page->click("Create");
    page->click("Add to this document");
    page->type_into("Add to the end", "After the table.");
    page->click("Add");
    EXPECT_TRUE(page->wait_until("document.querySelector('article .rich-text > p:last-child')?.innerText === 'After "
                                 "the table.'"));
    EXPECT_EQ(page->evaluate("[...document.querySelectorAll('.reader, .browse')].filter((each) => each.scrollWidth > "
                             "each.clientWidth).length"),
        0);
}

TEST_F(DocumentsChatTest, ClosingTheQuestionsGivesTheFocusBackAndScrollsNothing)
{
    open_document();
    EXPECT_TRUE(page->wait_until("document.querySelector('.reader article')"));
    page->evaluate("document.querySelector('.reader article').style.paddingBottom = '3000px'");
    page->evaluate("document.querySelector('.reader').scrollTo(0, 1000)");
    page->click("Close");
    EXPECT_TRUE(page->wait_until("document.activeElement.innerText === 'Ask about this document'"));
    EXPECT_EQ(page->evaluate("document.activeElement.getBoundingClientRect().bottom < 0"), true);
}

TEST_F(DocumentsChatTest, OnlyToolsThatAreReadyAreOffered)
{
    open_document();
    EXPECT_TRUE(page->shows("No tool is ready to answer."));

    add_tool("claude", "echo 'Not logged in · Please run /login'; exit 1");
    page->evaluate("window.dispatchEvent(new Event('focus'))");
    ask("Hello?");
    EXPECT_TRUE(
        page->shows("You are signed out of Claude Code. Sign in to it on the Assistants page, then try again."));
    add_tool("claude", "echo Yes.");
    page->click("Try again");
    EXPECT_TRUE(page->shows("Yes."));
}

} // namespace
} // namespace zelvik
