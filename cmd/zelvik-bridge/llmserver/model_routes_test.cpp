/*
 * Exercises the model routes through a real RouteTable, ModelSetup and LocalModels, with a local
 * file server in place of the internet and fake engines in place of the real ones. A test
 * publishes a catalogue, which stores it on the server and points the configuration at it, then
 * sends requests and compares replies, files, settings and started servers. Each test has its own
 * temporary home and configuration. Warm-ups run in the background, so tests poll or join the
 * tasks before judging them.
 */
#include "llmserver/model_routes.h"

#include "base/crypto.h"
#include "base/text.h"
#include "testing/environment_variable.h"
#include "testing/fake_model.h"
#include "testing/file_server.h"
#include "testing/recorded_log.h"
#include "testing/temporary_home.h"
#include "testing/test_clock.h"

#include <future>
#include <gmock/gmock.h>
#include <thread>

namespace zelvik::llmserver {
namespace {

using namespace std::chrono_literals;
using ::testing::AllOf;
using ::testing::ElementsAre;
using testing::FakeModel;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::StartsWith;
namespace fs = std::filesystem;

class ModelRoutesTest : public ::testing::Test {
protected:
    // Members are complete before this body runs, so the routes can safely bind to setup.
    ModelRoutesTest() { registerModelRoutes(routes, setup); }
    // Stops the servers while the configuration, tasks and log that models refers to still exist.
    ~ModelRoutesTest() override { models.Shutdown(); }

    // The status and the body. The path is relative to /local-models/.
    std::string call(std::string method, std::string const& path, std::string body = {})
    {
        http::Request request(std::move(method), "/local-models/" + path, std::move(body));
        http::RecordedReply reply;
        routes.serve(request, reply);
        return fmt::format("{} {}", reply.status(), text::trim(reply.body));
    }

    // The install's frames, except those of the transfer itself.
    std::vector<std::string> install(std::string const& id)
    {
        auto const response = call("POST", "install/" + id);
        EXPECT_THAT(response, StartsWith("200 data: "));
        std::vector<std::string> frames;
        // Blank lines separate the events, so each remaining line holds one frame.
        for (auto const line : text::split(response, '\n')) {
            if (line.empty())
                continue;
            // Searching for the brace skips "data: " and, on the first line, the status that
            // call() put before it. The binding names every member of Progress in order, so a new
            // member there has to be added here.
            auto const [file, phase, bytes, total, percent, error]
                = json::decode<Progress>(line.substr(line.find('{'))).value();
            if (phase == "done")
                frames.push_back(fmt::format("{} done {}/{} {}%", file, bytes, total, percent));
            else if (phase == "error")
                frames.push_back(fmt::format("{} error: {}", file, error));
        }
        return frames;
    }

    // The least that can be installed: one file of 7 bytes with a matching digest, which is where
    // the "7/7" in the expected frames comes from.
    ManifestModel entry(std::string id)
    {
        return { .id = std::move(id),
            .model_url = server.put("/weights", "weights"),
            .model_sha256 = crypto::sha256Hex("weights") };
    }

    // Returns void because ASSERT_TRUE requires it. A failed assertion leaves only this function,
    // not the test that called it.
    void publish(std::string document)
    {
        auto const url = server.put("/manifest.json", std::move(document));
        ASSERT_TRUE(config.change([&](Config& values) { values.local_model_manifest_url = url; }));
    }
    void publish(Manifest const& manifest) { publish(json::encode(manifest)); }

    // The query is appended as it stands, so it needs its own question mark. The sleep returns
    // false once the 20 seconds are over, which ends the loop.
    bool becomesWarm(std::string const& query)
    {
        for (auto const timeout = Context::background().withTimeout(20s); timeout.sleep(5ms);) {
            if (call("GET", "warm" + query).contains(R"("warm":true)"))
                return true;
        }
        return false;
    }

    // Declared first and so destroyed last, after everything that keeps files in it.
    testing::TemporaryHome const home;
    // An empty PATH and WHISPER_DIR keep programs installed on the machine from being found. The
    // bundled folder's value starts with a space, so bundled models are recognised only if the
    // setting is trimmed.
    testing::EnvironmentVariable const variables[4] { { "PATH", "" }, { "WHISPER_DIR", "" },
        { "LLAMA_DIR", testing::fakeEnginesFolder() },
        { "ZELVIK_BUNDLED_MODELS_DIR", " " + (home / "bundled").string() } };
    testing::FileServer server;
    testing::RecordedLog log;
    testing::TestClock clock;
    ConfigStore config { home / "config.json", Config { .local_model_engine = "cpu", .local_data_dir = home.path() } };
    Tasks tasks { Context::background(), log };
    LocalModels models { config, tasks, log, clock };
    // Declared ahead of setup, whose callback increments it.
    int embeddingInstalls = 0;
    ModelSetup setup { config, models, log, [this] { ++embeddingInstalls; } };
    api::RouteTable routes;
};

TEST_F(ModelRoutesTest, RefusesBadRequests)
{
    // The .bin file counts as a speech model, which gives the "not a chat model" case; the other
    // lies in the bundled folder and must survive its DELETE.
    FakeModel const speech(home / "models/speech.bin"), bundled(home / "bundled/builtin.gguf");
    struct {
        char const *method, *path, *body;
        int status;
        std::string error;
    } const cases[] = {
        { "POST", "registry", "", 405, "GET only" },
        { "DELETE", "installed", "", 405, "GET only" },
        { "POST", "probe", "", 405, "GET only" },
        { "POST", "warm", "", 405, "GET only" },
        { "GET", "keepalive", "", 405, "POST only" },
        { "GET", "engine", "", 405, "PUT or POST only" },
        { "PUT", "engine", R"({"engine":1})", 400, "invalid JSON: " },
        { "PUT", "engine", R"({"engine":" GPU"})", 400, "unrecognised engine:  GPU" },
        { "DELETE", "enabled", "", 405, "GET or PUT only" },
        { "PUT", "enabled", "", 400, "invalid JSON: " },
        { "DELETE", "preferred", "", 405, "GET or PUT only" },
        { "PUT", "preferred", R"({"model":"other"})", 400, "model not installed: other" },
        { "PUT", "preferred", R"({"model":"speech"})", 400, "model speech is not a chat model" },
        { "GET", "import", "", 405, "POST only" },
        { "POST", "import", R"({"model_path":" "})", 400, "model_path required" },
        { "POST", "import", R"({"model_path":"/a.txt"})", 400, "import: model file must end in .gguf, got a.txt" },
        { "GET", "install/", "", 405, "POST only" },
        { "POST", "install/a/b", "", 400, "model id required" },
        { "POST", "install/other/", "", 404, "model id not in manifest: other" },
        { "GET", "a/b", "", 400, "model id required" },
        { "DELETE", "", "", 400, "model id required" },
        { "GET", "speech", "", 405, "DELETE only" },
        { "DELETE", "builtin", "", 403, "bundled models cannot be removed" },
    };
    // An empty catalogue with a version is valid, so an unknown id gets as far as the 404 instead
    // of stopping at a 502.
    publish(Manifest { .version = 1 });
    // Taken before the requests to show that a refused one leaves no trace in the settings.
    auto const before = recordText(config.snapshot());
    // The expected text has no closing quote, so "invalid JSON: " matches whatever detail the
    // parser adds. The doubled brace is fmt's escape for a single one.
    for (auto const& [method, path, body, status, error] : cases)
        EXPECT_THAT(call(method, path, body), StartsWith(fmt::format(R"({} {{"error":"{})", status, error))) << path;
    EXPECT_EQ(recordText(config.snapshot()), before);
    EXPECT_TRUE(fs::exists(bundled.path()));
}

TEST_F(ModelRoutesTest, ReportsAnUnusableCatalogue)
{
    // The last document is valid JSON, but its padding alone is 1,048,576 characters. With the 24
    // before it, the body passes the 1 MiB limit and is cut inside the string.
    std::pair<std::string, char const*> const cases[]
        = { { "<html>", "parse manifest: " }, { R"({"models":[]})", "manifest missing version field" },
              { R"({"version":1,"padding":")" + std::string(1 << 20, 'x') + "\"}", "parse manifest: " } };
    for (auto const& [document, error] : cases) {
        publish(document);
        EXPECT_THAT(call("GET", "registry"), StartsWith(std::string(R"(502 {"error":")") + error));
    }
    // The install route puts "fetch manifest: " before the same error that the registry route
    // reports bare.
    ASSERT_TRUE(config.change([&](Config& values) { values.local_model_manifest_url = server.url("/missing"); }));
    EXPECT_EQ(call("POST", "install/chat"),
        fmt::format(R"(502 {{"error":"fetch manifest: manifest {}: status 404"}})", server.url("/missing")));
}

TEST(StarterManifest, EveryEntryCanBeVerifiedAndServesItsPurpose)
{
    auto const manifest = starterManifest();
    for (auto const& list : { manifest.models, manifest.speech_models }) {
        for (auto const& model : list) {
            EXPECT_THAT(model.model_sha256, ::testing::MatchesRegex("[0-9a-f]{64}"));
            // A 40-digit revision in the path keeps the file from changing under its digest, as it
            // could behind a branch name.
            EXPECT_THAT(model.model_url, ::testing::MatchesRegex("https://.*/resolve/[0-9a-f]{40}/.*"));
            EXPECT_TRUE(model.model_url.ends_with(model.format.empty() ? ".gguf" : "." + model.format));
            // Selection for embeddings depends on best_for, so an embedding model must list the
            // purpose exactly once and no other model may list it.
            EXPECT_EQ(model.id.contains("embedding"), std::ranges::count(model.best_for, "embeddings") == 1);
        }
    }
}

TEST_F(ModelRoutesTest, InstallsListsAndDeletes)
{
    auto vision = entry("vision"), speech = entry("speech");
    vision.vision = true;
    vision.mmproj_url = server.put("/projector", "proj");
    vision.mmproj_sha256 = crypto::sha256Hex("proj");
    speech.format = "bin";
    publish(Manifest { 1, { vision }, { speech } });
    // The speech model comes back inside models, after the chat models.
    EXPECT_EQ(call("GET", "registry"), "200 " + json::encode(Manifest { 1, { vision, speech } }));
    EXPECT_EQ(call("GET", "installed"), R"(200 {"models":null})");

    // One frame closes each file, 7 bytes of "weights" and 4 of "proj"; the 0/0 frame closes the
    // installation as a whole.
    EXPECT_THAT(install("vision"), ElementsAre("model done 7/7 100%", "mmproj done 4/4 100%", "model done 0/0 100%"));
    EXPECT_THAT(install("speech"), ElementsAre("model done 7/7 100%", "model done 0/0 100%"));
    // The size of 11 is the vision model's 7 bytes plus the projector's 4.
    EXPECT_THAT(call("GET", "installed"),
        AllOf(HasSubstr(R"("kind":"speech")"), HasSubstr(R"("size_bytes":11,"source":"registry")"),
            HasSubstr(R"("mmproj_path":")" + (home / "models/vision.mmproj.gguf").string())));
    EXPECT_EQ(embeddingInstalls, 0);
    EXPECT_EQ(models.findInstalledModel("speech").error().text(), R"(model "speech" is not a chat model)");

    // Parts of a download that never finished have no installed model to belong to, yet deleting
    // by id has to clear them, whichever file they were for.
    for (auto const* unfinished : { "stopped.gguf.partial", "stopped.mmproj.gguf.partial", "tiny.bin.partial" })
        ASSERT_TRUE(createFile(home / "models" / unfinished, "a part", Access::Ordinary));
    // Covers a trailing slash and an id that was never there besides the plain deletions.
    for (auto const* id : { "vision", "speech/", "never-installed", "stopped", "tiny" })
        EXPECT_EQ(call("DELETE", id), R"(200 {"ok":true})");
    EXPECT_TRUE(fs::is_empty(home / "models"));
}

TEST_F(ModelRoutesTest, AModelDeletedDuringItsInstallationLeavesNothing)
{
    auto vision = entry("vision");
    vision.vision = true;
    // The server stops after "proj", which holds the installation in its second file with the
    // first already downloaded.
    vision.mmproj_url = server.put("/projector", "projector", { .pauseAt = 4 });
    vision.mmproj_sha256 = crypto::sha256Hex("projector");
    publish(Manifest { 1, { vision } });
    auto const partial = home / "models/vision.mmproj.gguf.partial";
    // Runs on its own thread because the request does not return until the installation ends.
    auto installing = std::async(std::launch::async, [&] { return install("vision"); });
    // Seeing exactly the first 4 bytes in the partial file proves that the deletion falls in the
    // middle of the transfer.
    for (auto const timeout = Context::background().withTimeout(20s); readFile(partial) != "proj";)
        ASSERT_TRUE(timeout.sleep(1ms));
    EXPECT_EQ(call("DELETE", "vision"), R"(200 {"ok":true})");
    // The deletion has been answered while the transfer still hung; only now can the installation
    // go on and notice it.
    server.resume();
    EXPECT_EQ(installing.get().back(), "model error: the model was deleted during its installation");
    EXPECT_TRUE(fs::is_empty(home / "models"));
}

TEST_F(ModelRoutesTest, ADownloadIsNeverHiddenByAnImport)
{
    publish(Manifest { 1, { entry("chat") } });
    // An import lives in a subfolder, so the two files would not collide on disk, only in their
    // id.
    FakeModel const imported(home / "models/imported/chat.gguf");
    EXPECT_THAT(install("chat").back(), HasSubstr("another installed model is named chat"));
    // The clash is found before a single byte is requested.
    EXPECT_THAT(server.ranges("/weights"), IsEmpty());
    // Deleting by id removes the import, which frees the name for the download.
    EXPECT_EQ(call("DELETE", "chat"), R"(200 {"ok":true})");
    EXPECT_EQ(install("chat").back(), "model done 0/0 100%");
}

TEST_F(ModelRoutesTest, AFailedInstallEndsWithTwoErrorFrames)
{
    auto tampered = entry("tampered"), vision = entry("vision");
    // Same length as "weights" but with the digest left unchanged, so only the hash can tell them
    // apart.
    tampered.model_url = server.put("/tampered", "malware");
    // Would make the model the embedding choice if the failed installation got that far; the
    // setting is checked below.
    tampered.best_for = { "embeddings" };
    vision.vision = true;
    publish(Manifest { 1, { tampered, vision } });
    // The first frame comes from the installation itself, the second from streamInstall closing
    // the stream.
    EXPECT_THAT(install("tampered"),
        ElementsAre("model error: sha mismatch for tampered.gguf", "model error: sha mismatch for tampered.gguf"));
    EXPECT_EQ(call("GET", "installed"), R"(200 {"models":null})");
    EXPECT_EQ(config.snapshot().embedding_model, "");

    std::string const missing = " error: vision model vision missing mmproj_url / mmproj_sha256";
    // The model file is complete before the missing projector is noticed, and the two errors
    // differ only in the file they name.
    EXPECT_THAT(install("vision"), ElementsAre("model done 7/7 100%", "mmproj" + missing, "model" + missing));
}

// A page takes a stream without an end for an interruption and asks again.
TEST_F(ModelRoutesTest, AnInstallThatShutdownCutsOffDoesNotFail)
{
    auto large = entry("large");
    // Stops after 3 of 7 bytes, so the installation cannot finish before it is cancelled.
    large.model_url = server.put("/large", "weights", { .pauseAt = 3 });
    publish(Manifest { 1, { large } });

    // Plays the part of the daemon's own context. The request is built by hand because call()
    // offers no way to set one.
    Cancellation daemon(Context::background());
    http::Request request("POST", "/local-models/install/large", "");
    request.context = daemon.context();
    // Waits until the server has seen the download, so the cancellation hits a running transfer
    // and not the preparations.
    std::jthread const shutdown([&] {
        while (server.ranges("/large").empty())
            std::this_thread::sleep_for(1ms);
        daemon.cancel();
    });
    http::RecordedReply reply;
    routes.serve(request, reply);
    EXPECT_EQ(reply.status(), 200);
    EXPECT_THAT(reply.body, Not(HasSubstr("error")));

    server.resume();
    // What the interrupted attempt left behind must not stand in the way of the next one.
    EXPECT_THAT(install("large"), ElementsAre("model done 7/7 100%", "model done 0/0 100%"));
}

TEST_F(ModelRoutesTest, ACatalogueCannotWriteOutsideTheModelsFolder)
{
    // Path separators of both kinds, an absolute path, a drive prefix, control characters and the
    // two dot names.
    for (auto const* name : { "x/../../y", "/tmp/y", "..\\y", "c:y", "a\nb", "a\x7f", ".", ".." }) {
        auto badID = entry(name), badFormat = entry("chat");
        badFormat.format = name;
        // Calls Install directly, since an id with a slash would already be refused by the route
        // and never reach this check.
        auto const installed = Install(Context::background(), models.installedSourceDirs(), badID, {});
        EXPECT_THAT(installed.error().text(), HasSubstr("invalid id"));
        publish(Manifest { 1, { badFormat } });
        EXPECT_THAT(install("chat"), ElementsAre(HasSubstr("invalid format"), HasSubstr("invalid format"))) << name;
    }
    // No name was accepted far enough to start a download.
    EXPECT_THAT(server.ranges("/weights"), IsEmpty());
}

TEST_F(ModelRoutesTest, AnEmbeddingModelIsSelectedUntilItIsDeleted)
{
    auto model = entry("vectors");
    // The purpose is in second place and capitalised, so both the whole list and either letter
    // case must be considered.
    model.best_for = { "search", "Embeddings" };
    publish(Manifest { 1, { model } });
    install("vectors");
    EXPECT_EQ(config.snapshot().embedding_model, "vectors");
    EXPECT_EQ(embeddingInstalls, 1);
    call("DELETE", "vectors");
    EXPECT_EQ(config.snapshot().embedding_model, "");
}

TEST_F(ModelRoutesTest, WarmsThePreferredModelOrElseTheFirst)
{
    EXPECT_EQ(call("GET", "warm"), R"(200 {"model":"","warm":false})");
    // a.bin sorts first but is a speech model, so the default has to be b.
    FakeModel const speech(home / "models/a.bin"), first(home / "models/b.gguf");
    // Becomes ready only when the file appears, which lets the test look at the state during the
    // start.
    FakeModel const second(home / "models/c.gguf", { .readyWhenFile = home / "ready" });

    EXPECT_EQ(call("PUT", "preferred", R"({"model":" c "})"), R"(200 {"model":"c"})");
    EXPECT_EQ(call("GET", "warm"), R"(200 {"model":"c","warm":false})") << "the reply does not wait for the start";
    ASSERT_TRUE(createFile(home / "ready", "", Access::Ordinary));
    EXPECT_TRUE(becomesWarm(""));
    // Asking about a model by name does not start it.
    EXPECT_EQ(call("GET", "warm?model=b"), R"(200 {"model":"b","warm":false})");

    // Clearing the preference warms the default at once, here b.
    EXPECT_EQ(call("POST", "preferred", R"({"model":" "})"), R"(200 {"model":""})");
    EXPECT_TRUE(becomesWarm("?model=b"));

    // "CUDA " is stored as "cuda" although only a CPU build is available: the choice is kept and
    // the reply shows what is missing.
    EXPECT_THAT(call("PUT", "engine", R"({"engine":"CUDA "})"),
        AllOf(StartsWith(R"(200 {"configured":"cuda")"), HasSubstr(R"("effective":"cuda","available":["cpu"])"),
            HasSubstr(R"("missing_programs":["whisper-server"])")));
    // Changing the engine ends the servers started with the old one.
    EXPECT_EQ(first.runningServers() + second.runningServers(), 0);
    call("PUT", "engine", "{}");
    EXPECT_EQ(config.snapshot().local_model_engine, "auto");
}

TEST_F(ModelRoutesTest, DeletingAModelOrDisablingModelsEndsTheServerEvenWhileItStarts)
{
    // The second model never gets past starting, so its server must be ended without having become
    // ready.
    FakeModel const ready(home / "models/ready.gguf"), stuck(home / "models/stuck.gguf", { .neverReady = true });
    for (auto const* change : { "delete", "disable" }) {
        for (auto const* model : { &ready, &stuck }) {
            ASSERT_TRUE(fs::exists(model->path()));
            auto const id = model->path().stem().string();
            // The fake keeps counting starts across rounds, so a new one shows only against the
            // earlier number.
            auto const startsBefore = model->starts().size();
            call("PUT", "enabled", R"({"enabled":true})");
            call("PUT", "preferred", fmt::format(R"({{"model":"{}"}})", id));
            ASSERT_TRUE(model->waitForStarts(startsBefore + 1));
            // The order of the operands spares the stuck model a 20 second wait for a state it
            // cannot reach.
            EXPECT_TRUE(model == &stuck || becomesWarm(""));
            // Comparing two char pointers would compare addresses, hence the string_view.
            if (change == std::string_view("disable"))
                call("PUT", "enabled", R"({"enabled":false})");
            else
                call("DELETE", id);
            EXPECT_TRUE(model->waitForRunningServers(0)) << change << " " << id;
            // Puts back the file that a deletion removed, since the next round uses the same
            // model.
            FakeModel const again(model->path(), { .neverReady = model == &stuck });
        }
    }
}

TEST_F(ModelRoutesTest, AGpuBuildOfTheSpeechServerDoesNotCount)
{
    // Replaces the fixture's empty value for this test alone.
    testing::EnvironmentVariable const folder("WHISPER_DIR", home.path().string());
    ASSERT_TRUE(makeFolder(home / "cuda", Access::Ordinary));
    // An empty file is enough, because the probe looks for the program without running it.
    ASSERT_TRUE(createFile(home / "cuda/whisper-server", "", Access::Ordinary));
    EXPECT_THAT(call("PUT", "engine", R"({"engine":"cuda"})"), HasSubstr(R"("missing_programs":["whisper-server"])"));
    // The same file counts once its folder is called cpu, so the folder's name alone made the
    // difference.
    fs::rename(home / "cuda", home / "cpu");
    EXPECT_THAT(call("GET", "probe"), ::testing::Not(HasSubstr("missing_programs")));
}

TEST_F(ModelRoutesTest, StartsNothingWhileDisabledOrAfterShutdown)
{
    FakeModel const model(home / "models/chat.gguf");
    EXPECT_EQ(call("PUT", "enabled", "{}"), R"(200 {"enabled":false})");
    EXPECT_EQ(call("POST", "keepalive"), R"(200 {"ok":true})");
    // No manager exists, so the keepalive was dropped before anything was set up to run servers.
    EXPECT_EQ(models.existingManager(), nullptr);
    EXPECT_EQ(call("POST", "enabled", R"({"enabled":true})"), R"(200 {"enabled":true})");

    // The fixture's destructor calls this again, so a second shutdown must do no harm.
    models.Shutdown();
    EXPECT_EQ(call("POST", "keepalive"), R"(200 {"ok":true})");
    EXPECT_EQ(call("GET", "warm"), R"(200 {"model":"chat","warm":false})");
    EXPECT_TRUE(models.ensureRunning(Context::background(), {}, serverMode::Chat).error().is(errShuttingDown));
    // Background work has to be over first, or a late start could slip past the check that
    // follows.
    EXPECT_THAT(tasks.join(20s), IsEmpty());
    EXPECT_THAT(model.starts(), IsEmpty());
}

TEST_F(ModelRoutesTest, LogsAFailedWarmUp)
{
    FakeModel const model(home / "models/chat.gguf", { .exitStatus = 1 });
    // The request itself succeeds, because the warm-up fails later in a background task and the
    // log is the only place that tells of it.
    call("POST", "keepalive");
    // Joining guarantees that the message has been written before the log is read.
    EXPECT_THAT(tasks.join(20s), IsEmpty());
    EXPECT_THAT(
        log.take(), ::testing::Contains(StartsWith("[local-llm] pre-warm of chat failed: llama-server failed")));
}

} // namespace
} // namespace zelvik::llmserver
