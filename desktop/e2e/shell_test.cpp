#include "e2e/workplace.h"

#include "net/http_server.h"

#include <csignal>
#include <gmock/gmock.h>

namespace zelvik {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;
using ::testing::SizeIs;
using testing::Workplace;

TEST(ShellTest, ANewcomerSignsInFindsADocumentAndReadsIt)
{
    Workplace workplace;
    workplace.start_shell({ workplace.sign_in_link() });
    auto page = workplace.page();
    EXPECT_TRUE(page.shows("A link filled in this form"));
    page.click("Sign in");
    EXPECT_TRUE(page.shows("Recently changed"));

    page.click("Documents");
    page.type_into("Search", "tomatoes");
    page.click("Watering rota");
    EXPECT_TRUE(page.shows("The finger test decides"));
}

TEST(ShellTest, AThoughtIsKeptWhileOtherProgramsAreInFront)
{
    Workplace workplace;
    workplace.sign_in_before_start();
    workplace.start_shell();
    EXPECT_TRUE(workplace.page().shows("Recently changed"));

    workplace.screen.press("ctrl+shift+n");
    auto capture = workplace.page("/capture");
    capture.type_into("Title", "Ask Jun");
    capture.type_into("Text", "Who has the key to the shed?");
    workplace.screen.press("ctrl+shift+n"); // only brings the window forward
    capture.click("Save");
    EXPECT_TRUE(capture.shows("Saved \"Ask Jun\"."));

    workplace.cloud.service.change([](testing::Workspace const& workspace) {
        EXPECT_EQ(workspace.documents.back().Title, "Ask Jun");
        EXPECT_THAT(workspace.documents.back().Body, HasSubstr("Who has the key to the shed?"));
    });
    workplace.screen.close_window("Quick capture");
    EXPECT_EQ(workplace.page().evaluate("zelvik.invoke('plugin:window|is_visible')"), true);
}

TEST(ShellTest, AKilledBridgeComesBack)
{
    Workplace workplace;
    workplace.sign_in_before_start();
    workplace.start_shell();
    auto page = workplace.page();
    EXPECT_TRUE(page.shows("Running"));
    auto const bridges = workplace.processes("zelvik-bridge");
    ASSERT_THAT(bridges, SizeIs(1));

    kill(bridges.front().id, SIGKILL);
    page.click("Documents");
    page.type_into("Search", "tomatoes");
    EXPECT_TRUE(page.shows("Watering rota")) << "what was asked in between is answered by the next bridge";
    ASSERT_THAT(workplace.processes("zelvik-bridge"), SizeIs(1));
    EXPECT_NE(workplace.processes("zelvik-bridge").front().id, bridges.front().id);
}

TEST(ShellTest, ASecondStartHandsOverItsLinkAndEnds)
{
    Workplace workplace;
    workplace.start_shell();
    auto page = workplace.page();
    EXPECT_TRUE(page.shows("Welcome to Zelvik"));

    auto const second
        = run(Context::background().withTimeout(20s), workplace.shell_command({ workplace.sign_in_link() }));
    EXPECT_EQ(second.value().exit.status, 0);
    EXPECT_TRUE(page.shows("A link filled in this form"));
    EXPECT_THAT(workplace.processes("zelvik-bridge"), SizeIs(1));
}

TEST(ShellTest, TheLastClosedWindowEndsEverything)
{
    Workplace workplace;
    workplace.start_shell();
    EXPECT_TRUE(workplace.page().shows("Running"));
    workplace.screen.close_window("Zelvik");
    EXPECT_EQ(workplace.wait_for_end().status, 0);
}

TEST(ShellTest, AScreenThatGoesAwayLeavesNothingBehind)
{
    Workplace workplace;
    workplace.start_shell();
    EXPECT_TRUE(workplace.page().shows("Running"));
    workplace.screen.go_away();
    EXPECT_EQ(workplace.wait_for_end().status, 1);
    workplace.expect_nothing_runs();
}

TEST(ShellTest, ASignalAtAnyMomentOfTheStartLeavesNothingBehind)
{
    Workplace workplace;
    for (auto const delay : { 0ms, 20ms, 50ms, 100ms, 150ms, 200ms, 300ms, 400ms, 600ms, 800ms }) {
        workplace.start_shell();
        std::this_thread::sleep_for(delay);
        auto const end = workplace.terminate_shell();
        EXPECT_TRUE(end.succeeded() || end.signal == SIGTERM) << end.status;
        workplace.expect_nothing_runs();
    }
}

TEST(ShellTest, WhatPagesStoreOutlivesARestart)
{
    Workplace workplace;
    workplace.start_shell();
    auto page = workplace.page();
    page.evaluate("localStorage.setItem('draft', 'half a sentence')");
    page.evaluate("zelvik.invoke('plugin:process|restart')");
    EXPECT_EQ(workplace.wait_for_end().status, 0);

    EXPECT_EQ(workplace.page().evaluate("localStorage.getItem('draft')"), "half a sentence");
    for (auto const& shell : workplace.processes("Zelvik"))
        kill(shell.id, SIGTERM);
}

TEST(ShellTest, ANewBundleRunsNoScriptOfTheOldOne)
{
    Workplace workplace;
    auto const download = [cache = workplace.home / "AppData/Local/com.quorra.zelvik/web-cache"](std::string version) {
        auto const write = [&](Path const& file, std::string text) {
            EXPECT_TRUE(replaceFile(cache / file, text, Access::Ordinary));
        };
        EXPECT_TRUE(makeFolder(cache / version / "_nuxt", Access::Ordinary));
        write(version + "/index.html",
            "<script>markup = " + version + R"(</script><script src="/_nuxt/entry.js"></script>)");
        write(version + "/_nuxt/entry.js", "script = " + version);
        write("active", version);
    };
    download("1");
    workplace.start_shell();
    auto page = workplace.page();
    EXPECT_TRUE(page.becomes("window.script === 1"));

    download("2");
    page.evaluate("void zelvik.invoke('web_bundle_apply_update').then(() => location.reload())");
    EXPECT_TRUE(page.becomes("window.markup === 2 && document.readyState === 'complete'"));
    EXPECT_EQ(page.evaluate("script"), 2);
}

// For the figures; the limits are far above them, so that a busy computer doesn't fail.
TEST(ShellTest, StartsAndAnswersQuickly)
{
    Workplace workplace;
    workplace.start_shell(); // a first start also fills the disk's cache
    EXPECT_TRUE(workplace.page().shows("Running"));
    EXPECT_EQ(workplace.terminate_shell().status, 0);

    auto const begin = SteadyClock::now();
    workplace.start_shell();
    auto page = workplace.page();
    EXPECT_TRUE(page.shows("Running"));
    std::chrono::duration<double> const start = SteadyClock::now() - begin;

    auto const call = page.evaluate(R"((async () => {
        const calls = 1000
        const measure = async (command) => {
            const begin = performance.now()
            for (let i = 0; i < calls; i++) await zelvik.invoke(command)
            return (performance.now() - begin) / calls
        }
        await measure('is_msix_install_cmd')
        return [await measure('is_msix_install_cmd'), await measure('bridge_binary_path')]
    })())");
    auto const at_once = call.array()->at(0).number().value();
    auto const as_task = call.array()->at(1).number().value();
    fmt::print("From the start to a page that speaks with its bridge: {:.2f} s\n"
               "A command and its answer: {:.2f} ms at once, {:.2f} ms as a task\n",
        start.count(), at_once, as_task);
    EXPECT_LT(start.count(), 10);
    EXPECT_LT(at_once, 10);
}

} // namespace
} // namespace zelvik
