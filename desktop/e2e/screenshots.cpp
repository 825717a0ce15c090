// Makes the README's pictures: the real window with the sample cloud, and scripts in place of the model and the coding
// tool. Writes to docs/images below the current folder.

#include "e2e/test_environment.h"

#include "net/http.h"
#include "testing/fake_model.h"
#include "testing/git_sandbox.h"

namespace zelvik {
namespace {

class Screenshots : public ::testing::Test {
protected:
    void open_window()
    {
        env.sign_in_before_start();
        env.start_shell();
        page.emplace(env.page());
        page->resize(1100, 660);
        EXPECT_TRUE(page->shows("Recently changed"));
    }

    void save(std::string const& name)
    {
        page->evaluate("document.activeElement.blur()"); // hides the text cursor
        EXPECT_TRUE(replaceFile("docs/images/" + name + ".png", page->screenshot(), Access::Ordinary));
    }

    testing::TestEnvironment env;
    testing::GitSandbox const git;
    std::optional<testing::BrowserPage> page;
};

TEST_F(Screenshots, Documents)
{
    open_window();
    page->type_into("Search your documents", "kettle");
    page->click("Search");
    page->click("Kettle that won't switch on");
    EXPECT_TRUE(page->shows("The dry-boil cut-out."));
    save("documents");
}

TEST_F(Screenshots, Chat)
{
    std::filesystem::create_directory_symlink(testing::fakeEnginesFolder() / "cpu", env.home / "bin");
    std::string const answer
        = "Nearly always it is one of these four. Check them in this order:\n\n"
          "1. **The base.** Clean black contacts with a glass-fibre pen, and bend flat ones back.\n"
          "2. **The switch.** It should click and stay down.\n"
          "3. **The dry-boil cut-out.** Let it cool for a quarter of an hour.\n"
          "4. **The element.** Some 25 ohms is healthy. If there is no reading, a new kettle is cheaper.\n\n"
          "Then do the *Checks before it goes home*.";
    json::Value const delta = json::Object { { "content", answer } };
    // The numbers of tokens are about those of a real model.
    auto const body
        = http::sseFrame(
              "", json::encode(json::Object { { "choices", json::Array { json::Object { { "delta", delta } } } } }))
        + http::sseFrame("", R"({"usage": {"prompt_tokens": 760, "completion_tokens": 124}})")
        + http::sseFrame("", "[DONE]");
    testing::FakeModel const model(
        env.home / "AppData/Local/Zelvik/data/models/qwen3-4b-instruct.gguf", { .responses = { { .body = body } } });
    open_window();
    page->click("Chat");
    page->type_into("Message", "Our kettle won't switch on. What do I check first?");
    page->click("Send");
    EXPECT_TRUE(page->shows("Copy answer"));
    save("chat");
}

TEST_F(Screenshots, Code)
{
    testing::addProgram(env.home / "bin/claude", R"sh(PATH=$PATH:/usr/bin:/bin
case "$*" in
--version) echo '2.1.224 (Claude Code)'; exit;;
'auth status') echo '{"loggedIn": true}'; exit;;
esac
cat >hours.ts <<END
// When the workshop is open.
export const repairs = { day: 'Wednesday', from: '17:30', to: '21:00' }
export const garden = { day: 'Saturday', from: '10:00', to: '13:00' }

/** The next evening on which something can be repaired. */
export function nextRepairEvening(today: Date): Date {
  const evening = new Date(today)
  evening.setDate(today.getDate() + ((3 - today.getDay() + 7) % 7))
  return evening
}
END
echo 'Repair evenings now begin at 17:30.')sh");
    std::filesystem::create_symlink(git.bin() / "git", env.home / "bin/git");
    auto const project = git.repository("workshop-website");
    git.commit(project, "hours.ts",
        "// When the workshop is open.\n"
        "export const repairs = { day: 'Wednesday', from: '18:00', to: '21:00' }\n"
        "export const garden = { day: 'Saturday', from: '10:00', to: '13:00' }\n");
    open_window();
    page->evaluate(fmt::format("localStorage.setItem('code-projects', '[\"{}\"]')", project.native()));
    page->reload();
    page->click("Code");
    page->type_into("Task", "Repair evenings begin at 17:30. Add a function that finds the next one.");
    page->click("Start run");
    page->click("Changes (1)");
    EXPECT_TRUE(page->wait_until("document.querySelector('.added .hljs-keyword')"));
    save("code");
}

} // namespace
} // namespace zelvik
