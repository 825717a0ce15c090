#include "e2e/test_environment.h"

#include "testing/fake_codex/fake_codex.h"
#include "testing/script.h"

#include <gmock/gmock.h>

namespace zelvik {
namespace {

TEST(AssistantsPageTest, AToolThatIsInstalledLaterIsFoundAndConnected)
{
    testing::TestEnvironment env;
    env.sign_in_before_start();
    env.start_shell();
    auto page = env.page();
    page.click("Assistants");
    EXPECT_TRUE(page.shows("For chats and code in Zelvik"));
    auto const codex_row = [](std::string const& text) {
        return "[...document.querySelectorAll('.tools section')].some((each) => each.innerText.startsWith('Codex') "
               "&& each.innerText.includes('"
            + text + "'))";
    };
    EXPECT_TRUE(page.wait_until(codex_row("Not found")));

    testing::FakeCodex const codex(env.home / "bin");
    page.click("Check again");
    // For some seconds the bridge may remember that the tool was missing. Then the page offers to look for it again.
    EXPECT_TRUE(page.wait_until("([...document.querySelectorAll('button')].find("
                                "({ innerText }) => innerText === 'Connect to the tools again')?.click(), "
        + codex_row("Ready") + ")"));
    EXPECT_TRUE(page.wait_until(codex_row("0.144.4")));
    EXPECT_TRUE(page.wait_until(codex_row("model")));
    EXPECT_TRUE(page.wait_until("!document.body.innerText.includes('has not connected to it yet')"));
}

TEST(AssistantsPageTest, ToolsAreFoundWhereTheirInstallersPutThem)
{
    testing::TestEnvironment env;
    testing::addProgram(env.home / ".local/bin/claude", R"(case "$*" in
--version) echo '2.1.224 (Claude Code)';;
'auth status') echo '{"loggedIn": true}';;
'mcp get zelvik') while read -r line; do echo "$line"; done <"$HOME/registrations";;
mcp*) echo "$*" >>"$HOME/registrations";;
esac)");
    testing::addProgram(env.home / "bin/opencode", R"(case "$*" in
--version) echo 1.17.19;;
'auth list') echo '1 credentials';;
esac)");
    env.sign_in_before_start();
    env.start_shell();
    auto page = env.page();
    page.click("Assistants");
    EXPECT_TRUE(page.shows("2.1.224"));
    EXPECT_TRUE(page.shows("1.17.19"));
    EXPECT_TRUE(page.shows("Not connected"));
    // Not "Connect to the tools again", which click() would find too.
    EXPECT_TRUE(
        page.wait_until("((each) => each && (each.click(), true))([...document.querySelectorAll('.tiles button')]"
                        ".find((each) => each.innerText === 'Connect'))"));
    EXPECT_TRUE(page.shows("Connected."));
    EXPECT_TRUE(page.shows("Connect again"));
    EXPECT_THAT(readFile(env.home / "registrations").value_or(""),
        ::testing::ContainsRegex("mcp add --scope user zelvik -- /.*/zelvik-bridge --mode stdio\n"));
}

} // namespace
} // namespace zelvik
