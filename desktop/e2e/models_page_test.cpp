#include "e2e/test_environment.h"

#include "base/crypto.h"
#include "testing/fake_model.h"
#include "testing/file_server.h"

#include <gmock/gmock.h>

namespace zelvik {
namespace {

using testing::BrowserPage;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

class ModelsPageTest : public ::testing::Test {
protected:
    json::Object entry(std::string const& id, std::string const& name, std::string const& content,
        testing::FileServer::Behaviour behaviour = {})
    {
        return { { "id", id }, { "name", name }, { "size_bytes", content.size() },
            { "model_url", files.put("/" + id, content, behaviour) }, { "model_sha256", crypto::sha256Hex(content) } };
    }

    BrowserPage open_page(json::Array catalogue)
    {
        json::Object const manifest { { "version", 1 }, { "models", std::move(catalogue) } };
        env.sign_in_before_start({ { "local_model_manifest_url", files.put("/manifest", json::encode(manifest)) } });
        env.shell_environment = { "PATH=" + programs.string() };
        env.start_shell();
        auto page = env.page();
        EXPECT_TRUE(page.shows("Recently changed"));
        page.click("Models");
        return page;
    }

    // Waits until the bridge has saved the text to config.json and the page accepts the next change.
    ::testing::AssertionResult saved(BrowserPage& page, std::string_view text)
    {
        auto const timeout = Context::background().withTimeout(std::chrono::seconds(30));
        while (!readFile(env.home / "AppData/Roaming/Zelvik/config.json")->contains(text)) {
            if (!timeout.sleep(std::chrono::milliseconds(10)))
                return ::testing::AssertionFailure() << text << " was not saved";
        }
        return page.shows("Saved.");
    }

    testing::FileServer files;
    testing::TestEnvironment env;
    Path const programs = env.home / "bin";
    Path const models = env.home / "AppData/Local/Zelvik/data/models";
};

TEST_F(ModelsPageTest, ADownloadCanBeStoppedAndSurvivesNavigationAndAReload)
{
    std::string const weights(12'000'000, 'w');
    auto huge = entry("huge", "Huge", "x");
    huge["size_bytes"] = huge["min_ram_bytes"] = std::int64_t(1) << 52;
    auto page = open_page({ entry("chat", "Small Chat", weights, { .pauseAt = 11'000'000, .slow = true }), huge });
    EXPECT_TRUE(page.shows("No model is installed yet"));
    EXPECT_TRUE(page.shows("12 MB · Fits this computer"));
    EXPECT_TRUE(page.wait_until("/Needs .* of memory.* Needs .* of disk space/.test(document.body.innerText)"));

    page.click("Download: Small Chat");
    EXPECT_TRUE(page.wait_until(R"(/of 12 MB · .*B\/s · .* left/.test(document.body.innerText))"));
    page.click("Stop: Small Chat");
    page.reload();
    EXPECT_TRUE(page.shows("of 12 MB · Stopped"));
    EXPECT_EQ(files.ranges("/chat").size(), 1u) << "a stopped download stays stopped";

    auto const wait_for_requests = [&](std::size_t count) {
        auto const timeout = Context::background().withTimeout(std::chrono::seconds(30));
        while (files.ranges("/chat").size() < count && timeout.sleep(std::chrono::milliseconds(10))) { }
    };
    page.click("Continue: Small Chat");
    wait_for_requests(2);
    page.click("Documents");
    EXPECT_TRUE(page.shows("All spaces"));
    page.reload();
    wait_for_requests(3);
    EXPECT_THAT(files.ranges("/chat"), ElementsAre("", HasSubstr("bytes="), HasSubstr("bytes=")));

    files.resume();
    page.click("Models");
    EXPECT_TRUE(page.shows("Chat · 12 MB · Downloaded"));
    EXPECT_TRUE(readFile(models / "chat.gguf") == weights);
    EXPECT_EQ(files.ranges("/chat").size(), 3u) << "changing pages does not interrupt it";

    page.click("Delete Small Chat");
    page.click("Keep");
    page.click("Delete Small Chat");
    EXPECT_TRUE(std::filesystem::exists(models / "chat.gguf"));
    page.click("Yes, delete");
    EXPECT_TRUE(page.shows("No model is installed yet"));
    EXPECT_TRUE(std::filesystem::is_empty(models));
}

TEST_F(ModelsPageTest, ExplainsErrorsImportsAModelAndSavesTheChoices)
{
    auto tampered = entry("tampered", "Tampered", "weights");
    files.put("/tampered", "other bytes");
    auto page = open_page({ tampered });
    page.click("Download: Tampered");
    EXPECT_TRUE(page.shows("The download was damaged"));
    page.click("Discard: Tampered");
    EXPECT_TRUE(page.wait_until("!document.body.innerText.includes('The download was damaged')"));

    EXPECT_TRUE(page.shows("llama-server, which was not found. Get it from llama.cpp"));
    EXPECT_TRUE(page.shows("whisper-server, which was not found. Get it from whisper.cpp"));
    std::filesystem::create_directory_symlink(testing::fakeEnginesFolder() / "cpu", programs);
    page.click("Check again");
    EXPECT_TRUE(page.wait_until("!document.body.innerText.includes('was not found')"));

    page.type_into("Model file", env.home / "My Model.gguf");
    page.click("Import");
    EXPECT_TRUE(page.shows("This file cannot be imported"));
    testing::FakeModel const source(env.home / "My Model.gguf");
    page.click("Import");
    EXPECT_TRUE(page.shows("Not loaded · Chat"));

    page.choose("Engine", "Processor");
    EXPECT_TRUE(saved(page, R"("local_model_engine": "cpu")"));
    page.choose("Preferred chat model", "my-model");
    EXPECT_TRUE(saved(page, R"("preferred_local_model": "my-model")"));
    EXPECT_TRUE(page.shows("Warm · Chat"));
    page.choose("Search by meaning", "my-model");
    EXPECT_TRUE(saved(page, R"("embedding_model": "my-model")"));
    page.evaluate("document.querySelector('input[type=checkbox]').click()");
    EXPECT_TRUE(saved(page, R"("local_models_disabled": true)"));

    page.reload();
    EXPECT_TRUE(page.wait_until("[...document.querySelectorAll('select')].map(({ value }) => value).join() === "
                                "'my-model,my-model,cpu' && !document.querySelector(':checked[type=checkbox]')"));
}

} // namespace
} // namespace zelvik
