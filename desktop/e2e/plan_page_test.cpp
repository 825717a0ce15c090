#include "e2e/test_environment.h"

#include "testing/fake_model.h"
#include "testing/git_sandbox.h"

namespace zelvik {
namespace {

using testing::FakeModel;
using testing::ModelResponse;

// A build on a real repository. The on-device model plans, judges and reviews, and a script stands in for Claude Code.
class PlanPageTest : public ::testing::Test {
protected:
    PlanPageTest()
    {
        testing::addProgram(env.home / "bin/claude", R"sh(
PATH=$PATH:/usr/bin:/bin
case "$*" in
--version) echo '2.1.224 (Claude Code)'; exit;;
'auth status') echo '{"loggedIn": true}'; exit;;
esac
echo turn >>"$HOME/turns"
until [ -e "$HOME/go-on-$(wc -l <"$HOME/turns")" ]; do sleep 0.05; done
case "$* $(cat)" in
*'Use millilitres'*) echo 'export const millilitres = 1000' >water.ts;;
*'Still unmet'*) echo 'export const litres = 1' >water.ts;;
*) echo 'export const litres = 3' >water.ts;;
esac
echo 'I have changed the amount.')sh");
        std::filesystem::create_symlink(git.bin() / "git", env.home / "bin/git");
        std::filesystem::create_symlink(
            testing::fakeEnginesFolder() / "cpu/llama-server", env.home / "bin/llama-server");
    }

    static ModelResponse answer(std::string content) { return { .steps = { { .content = std::move(content) } } }; }

    static ModelResponse verdict(std::string_view status, std::string_view reason)
    {
        return answer(fmt::format(R"({{"results":[{{"id":"c1","status":"{}","reason":"{}"}}]}})", status, reason));
    }

    void let_tool_finish(int turn) const { git.write(env.home / fmt::format("go-on-{}", turn), ""); }

    void replace_text(std::string_view label, std::string const& text)
    {
        page->evaluate("document.querySelectorAll('input, textarea').forEach((each) => each.select())");
        page->type_into(label, text);
    }

    testing::TestEnvironment env;
    testing::GitSandbox const git;
    std::optional<testing::BrowserPage> page;
};

TEST_F(PlanPageTest, AChangeIsPlannedApprovedBuiltJudgedReviewedAndResumed)
{
    auto const preview
        = fmt::format("<h1>Garden</h1><img src='{0}/pixel'><script>new Image().src = '{0}/pixel'</script>"
                      "<style>body {{ background: url({0}/pixel) }}</style>",
            env.cloud.base());
    FakeModel const model(env.home / "AppData/Local/Zelvik/data/models/planner.gguf",
        { .responses = {
              answer(R"({"done":false,"question":"How much when it rains?","options":["1 litre","Nothing"],)"
                     R"("spec":"","criteria":[],"testCmd":"","buildCmd":""})"),
              answer(
                  R"({"done":true,"question":"","options":[],"spec":"Save water","criteria":["It is less","It is nice"],)"
                  R"("testCmd":"make test","buildCmd":""})"),
              answer(json::encode(json::Object { { "html", preview } })),
              verdict("unmet", "3 is more than 2"),
              verdict("met", "1 is less than 2"),
              answer("VERDICT: MUST-FIX\n- [major] Nobody measures litres"),
              verdict("met", "1000 ml are less"),
              answer("VERDICT: PASS"),
          } });
    auto const project = git.repository("garden");
    env.sign_in_before_start();
    env.start_shell();
    page.emplace(env.page());
    EXPECT_TRUE(page->shows("Recently changed"));
    page->evaluate(fmt::format("localStorage.setItem('code-projects', '[\"{}\"]')", project.native()));
    page->reload();
    page->click("Code");
    page->click("Plan and build");
    EXPECT_TRUE(page->shows("Make a plan")); // the form of a new run has a task too
    page->type_into("Task", "Save water");
    page->choose("Planner", "On-device model");
    page->evaluate("document.querySelector('[type=checkbox]').click()");
    page->click("Make a plan");

    EXPECT_TRUE(page->shows("How much when it rains?"));
    EXPECT_EQ(page->evaluate("document.querySelector('nav .badge')?.textContent"), "1 waiting for you");
    page->type_into("Your answer", "Less");
    page->reload();
    EXPECT_TRUE(page->wait_until("document.querySelector('[aria-label=\"Your answer\"]')?.value === 'Less'"));
    page->click("Start over");
    page->click("Keep them");
    page->click("1 litre");
    EXPECT_TRUE(page->shows("In " + project.native() + ", from the branch that is checked out"));
    EXPECT_TRUE(page->wait_until("document.querySelector('iframe')"));
    replace_text("Criterion 1", "Less water is used");
    page->click("Remove criterion 2");
    replace_text("Test command", "/bin/grep ' = 1' water.ts");
    page->choose("Tool", "Claude Code");
    page->choose("Fixes after reviews", "0");
    EXPECT_TRUE(env.cloud.requests("/pixel").empty()) << "the preview has reached the network";
    page->click("Approve and build");

    EXPECT_TRUE(page->shows("Claude Code is working"));
    page->evaluate("IDBObjectStore.prototype.put = undefined"); // the reloaded page gets all steps from the bridge
    let_tool_finish(1);
    EXPECT_TRUE(page->shows("Iteration 2 of 5"));
    page->reload();
    EXPECT_TRUE(page->shows("Iteration 2 of 5")); // the page closes the first one when the second begins
    page->evaluate("document.querySelector('ol details').open = true");
    EXPECT_TRUE(page->shows("/bin/grep ' = 1' water.ts failed"));
    EXPECT_TRUE(page->shows("3 is more than 2"));
    let_tool_finish(2);
    EXPECT_TRUE(page->shows("Review asks for changes"));
    EXPECT_TRUE(page->shows("1 is less than 2"));
    EXPECT_TRUE(page->shows("Review by the on-device model asks for changes"));
    EXPECT_TRUE(page->shows("Nobody measures litres"));

    page->click("Changes (1)");
    page->click("Resume…");
    page->type_into("Note for Claude Code", "Use millilitres");
    page->click("Resume build");
    EXPECT_TRUE(page->shows("Claude Code is working"));
    let_tool_finish(3);
    EXPECT_TRUE(page->shows("Review by the on-device model passed"));
    EXPECT_TRUE(page->wait_until("document.querySelector('.bar .state').innerText === 'Passed'"));
    page->click("Changes (1)");
    EXPECT_TRUE(page->shows("export const millilitres = 1000"));
}

} // namespace
} // namespace zelvik
