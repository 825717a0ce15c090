#include "e2e/test_environment.h"

#include "testing/fake_codex/fake_codex.h"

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
    page.click("Connect to the tools again");
    EXPECT_TRUE(page.wait_until(codex_row("Ready")));
    EXPECT_TRUE(page.wait_until(codex_row("0.144.4")));
    EXPECT_TRUE(page.wait_until(codex_row("model")));
    EXPECT_TRUE(page.wait_until("!document.body.innerText.includes('has not connected to it yet')"));
}

} // namespace
} // namespace zelvik
