/*
 * Tests the update cycle end to end: a check downloads, verifies and caches a bundle, and applying
 * it changes what is served. Channel runs a real HTTP server on a second thread, and its fetch()
 * stands between WebBundles and http::send to redirect the channel's https addresses there. The
 * fixture wires this to a temporary home folder, a recording window and a recording log. Tests
 * publish a version, run a check, then compare events, log lines, requests and marker files. Each
 * take() also empties its recorder, so an expectation covers just what happened since the previous
 * take().
 */
#include "web_bundle/web_bundles.h"

#include "base/text.h"
#include "common/test_window.h"
#include "net/http_server.h"
#include "testing/recorded_log.h"
#include "testing/temporary_home.h"
#include "testing/test_clock.h"
#include "web_bundle/test_bundle.h"

#include <gmock/gmock.h>
#include <thread>

namespace zelvik {
namespace {

using namespace std::chrono_literals;
using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::StartsWith;

// A fake bundle channel: https requests for the channel's host are redirected to a loopback server.
class Channel {
public:
    // Port 0 lets the system choose a free port, which port() reads back. The thread starts last
    // because it uses `server_`, which must be declared before `thread_` for that reason.
    Channel()
        : server_(http::Server::listen(
            0, [this](http::Request& request, http::Reply& reply) { serve(request, reply); }, silentLog())
                      .value())
        , thread_([this] { (void)server_->serve(); })
    {
    }
    ~Channel()
    {
        // Shutting down makes serve() return, so that the join can finish. Destroying a thread
        // that is still joinable would end the process.
        server_->shutdown(0s);
        thread_.join();
    }

    using Responder = std::function<void(http::Reply&)>;
    static Responder text(int status, std::string body)
    {
        // Captures by value, since the responder runs later on the server's side and may be used
        // for several requests.
        return [=](http::Reply& reply) { reply.send(status, body); };
    }
    static Responder redirect(std::string url)
    {
        return [=](http::Reply& reply) {
            reply.headers.set("Location", url);
            reply.send(302, "");
        };
    }

    void set(std::string const& path, Responder response)
    {
        // A test replaces responders while the server is running. A second call for the same path
        // replaces the first.
        std::lock_guard const lock(mutex_);
        responders_[path] = std::move(response);
    }
    void publish(BundleManifest const& manifest, std::string const& archive)
    {
        set("/desktop-bundle/v2/manifest.json", text(200, write_bundle_manifest(manifest)));
        set("/desktop-bundle/v2/" + manifest.version + ".zip", text(200, archive));
    }
    void publish(std::string const& version)
    {
        // The manifest is computed from this very archive, so its size and hash match and the
        // bundle installs.
        auto const archive = testing::zip(testing::site(version));
        publish(testing::manifest_of(version, archive), archive);
    }

    Result<http::ClientResponse> fetch(Context const& context, http::ClientRequest request) const
    {
        request.url = text::replaceAll(request.url, secure_, local());
        request.allowUrl = [this, allow = request.allowUrl](
                               std::string const& url) { return allow(text::replaceAll(url, local(), secure_)); };
        return http::send(context, request);
    }

    int port() const { return server_->port(); }
    std::string local() const { return fmt::format("http://127.0.0.1:{}", port()); }

    testing::RecordedLog requests;

private:
    void serve(http::Request& request, http::Reply& reply)
    {
        // Recorded before the reply is sent, so a client that has its response can already find
        // the request here.
        requests.write(fmt::format("{} {}", request.path, request.headers.get("User-Agent")));
        Responder response = text(404, "");
        {
            // Copies the responder under the lock and calls it after releasing it, so a slow reply
            // doesn't hold up set().
            std::lock_guard const lock(mutex_);
            if (auto const found = responders_.find(request.path); found != responders_.end())
                response = found->second;
        }
        response(reply);
    }

    std::mutex mutex_; // guards responders_
    std::map<std::string, Responder> responders_;
    std::string const secure_ = "https://" + std::string(TRUSTED_BUNDLE_HOST);
    std::unique_ptr<http::Server> server_;
    std::thread thread_;
};

class WebBundlesTest : public ::testing::Test {
protected:
    WebBundlesTest()
    {
        // The served folder is selected on the first call. Making that call here pins the built-in
        // pages, so a later check has a pending version to apply. The selection writes to the log,
        // which is then emptied for the tests.
        EXPECT_EQ(bundles_.served_bundle(), std::nullopt); // as on the first page load, before any check
        log_.take();
    }

    void check() { bundles_.run_background_web_bundle_check(Context::background()); }
    std::string status() const { return json::encode(bundles_.web_bundle_status()); }
    // A marker file that can't be read gives "(none)", so a missing marker can be compared like
    // any other value.
    std::string marker(std::string const& name) const { return readFile(cache_ / name).value_or("(none)"); }

    testing::TemporaryHome home_;
    Path const cache_ = home_ / "web-cache";
    Channel channel_;
    testing::TestWindow window_;
    testing::RecordedLog log_;
    Tasks tasks_ { Context::background(), log_ };
    // Declared last because it holds references to the members above. It is also destroyed first,
    // before `tasks_`, so a test that starts background work must join the tasks itself.
    WebBundles bundles_ { home_.path(), window_, tasks_, log_,
        [this](
            Context const& context, http::ClientRequest const& request) { return channel_.fetch(context, request); } };
};

TEST_F(WebBundlesTest, CachesANewVersionAndServesItOnceApplied)
{
    EXPECT_EQ(status(), R"({"state":"idle","version":null,"reason":null,"minimumShellVersion":null})");
    EXPECT_EQ(bundles_.apply_pending_web_bundle().error().text(), "no pending update");

    channel_.publish("1.4.0");
    check();
    EXPECT_THAT(log_.take(),
        ElementsAre("[web-bundle] current active: (none)", "[web-bundle] new version available: (none) -> 1.4.0",
            "[web-bundle] cached version 1.4.0 ready"));
    EXPECT_THAT(
        window_.take(), ElementsAre("web-bundle://checking null", R"(web-bundle://updated {"version":"1.4.0"})"));
    EXPECT_EQ(status(), R"({"state":"updated","version":"1.4.0","reason":null,"minimumShellVersion":null})");
    EXPECT_THAT(channel_.requests.take(),
        ElementsAre("/desktop-bundle/v2/manifest.json Zelvik", "/desktop-bundle/v2/1.4.0.zip Zelvik"));
    // The check has already moved the active marker, while the served folder asserted below is
    // still the built-in one. This difference is what makes an update pending.
    EXPECT_EQ(marker("active"), "1.4.0");
    EXPECT_EQ(marker("previous"), "(none)");
    EXPECT_TRUE(std::filesystem::exists(cache_ / "1.4.0/.zelvik-bundle-manifest.json"));
    EXPECT_EQ(bundles_.served_bundle(), std::nullopt);

    EXPECT_TRUE(bundles_.apply_pending_web_bundle());
    EXPECT_EQ(bundles_.served_bundle(), cache_ / "1.4.0");
    EXPECT_EQ(status(), R"({"state":"up_to_date","version":"1.4.0","reason":null,"minimumShellVersion":null})");
    EXPECT_EQ(bundles_.apply_pending_web_bundle().error().text(), "no pending update");
    EXPECT_THAT(window_.take(), ElementsAre("clear HTTP cache")) << "and nothing is reloaded";

    check();
    EXPECT_THAT(window_.take(), ElementsAre("web-bundle://checking null", "web-bundle://up-to-date null"));
    // The published version equals the active one, so the manifest is enough and no archive is
    // requested.
    EXPECT_THAT(channel_.requests.take(), ElementsAre(StartsWith("/desktop-bundle/v2/manifest.json")));
}

TEST_F(WebBundlesTest, GarbageCollectionKeepsTheServedVersion)
{
    // Lists just the folders, which leaves out the marker files. The set sorts the names for the
    // comparison.
    auto const versions = [&] {
        std::set<std::string> names;
        for (auto const& entry : std::filesystem::directory_iterator(cache_)) {
            if (entry.is_directory())
                names.insert(entry.path().filename());
        }
        return names;
    };
    channel_.publish("1");
    check();
    ASSERT_TRUE(bundles_.apply_pending_web_bundle());
    for (auto const version : { "2", "3", "4" }) {
        channel_.publish(version);
        check();
    }
    // Version 4 is active, 3 is previous, and 1 stays because it is still being served, although
    // neither marker names it. Only 2 is collected.
    EXPECT_THAT(versions(), ElementsAre("1", "3", "4"));
    EXPECT_EQ(marker("previous"), "3");

    // After a restart, the newest version is served.
    WebBundles next(home_.path(), window_, tasks_, log_);
    // A new object has selected nothing yet, so its first call follows the active marker instead
    // of staying with version 1.
    EXPECT_EQ(next.served_bundle(), cache_ / "4");
}

TEST_F(WebBundlesTest, SkipsABundleThatNeedsANewerShell)
{
    // The text "archive" isn't a zip file. That doesn't matter here, because the requirement is
    // checked before the download, as the single request at the end shows.
    auto manifest = testing::manifest_of("2", "archive");
    manifest.requirements.minimumShellVersion = "9.0.0";
    channel_.publish(manifest, "archive");
    check();
    EXPECT_EQ(status(),
        R"({"state":"incompatible","version":"2","reason":"desktop 9.0.0 or newer is required","minimumShellVersion":"9.0.0"})");
    EXPECT_THAT(window_.take(),
        Contains(
            R"(web-bundle://incompatible {"minimumShellVersion":"9.0.0","reason":"desktop 9.0.0 or newer is required","version":"2"})"));
    EXPECT_THAT(log_.take(), Contains("[web-bundle] incompatible bundle 2: desktop 9.0.0 or newer is required"));
    EXPECT_THAT(channel_.requests.take(), ElementsAre(HasSubstr("manifest.json")));
}

TEST_F(WebBundlesTest, ReportsEveryFailureAndKeepsWhatIsServed)
{
    channel_.publish("1");
    check();
    ASSERT_TRUE(bundles_.apply_pending_web_bundle());

    auto const manifest_path = "/desktop-bundle/v2/manifest.json";
    auto const archive_path = "/desktop-bundle/v2/2.zip";
    auto const archive = testing::zip(testing::site());
    auto const elsewhere = fmt::format("http://localhost:{}/plain", channel_.port()); // not the channel: stays http
    // Promises 1000 bytes, sends the two bytes "PK" and closes. Taking over the connection is
    // necessary to send a length that doesn't match the body.
    auto const truncated = [](http::Reply& reply) {
        auto const connection = reply.takeOver().value();
        (void)connection->write("HTTP/1.1 200 OK\r\nContent-Length: 1000\r\n\r\nPK");
        connection->close();
    };
    // Publishes a manifest that fits the packed files, so the size and hash checks pass and the
    // failure comes from the contents. `files` is copied because the returned function runs after
    // the argument is gone.
    auto const with_site = [&](testing::Files const& files) {
        return [&, files] {
            auto const packed = testing::zip(files);
            channel_.publish(testing::manifest_of("2", packed), packed);
        };
    };

    struct Case {
        std::function<void()> change;
        std::string reason; // prefix
    };
    // The cases follow the order of the steps: manifest, download, size, hash, contents. The body
    // of x's has the right size in order to get as far as the hash. In the last case "a" is a
    // file, so the folder that "a/b" needs can't be created.
    Case const cases[] = {
        { [&] { channel_.set(manifest_path, Channel::text(404, "")); }, "manifest status: HTTP 404 for " },
        { [&] { channel_.set(manifest_path, Channel::text(200, "<html>")); }, "parse manifest: " },
        { [&] { channel_.set(manifest_path, Channel::redirect(elsewhere)); }, "fetch manifest: refusing " },
        { [&] { channel_.set(archive_path, Channel::redirect(elsewhere)); }, "fetch bundle: refusing " },
        { [&] { channel_.set(archive_path, Channel::text(500, "sorry")); }, "bundle status: HTTP 500 for " },
        { [&] { channel_.set(archive_path, truncated); }, "read bundle bytes: " },
        { [&] { channel_.set(archive_path, Channel::text(200, archive.substr(1))); },
            fmt::format("bundle size mismatch: expected {}, received {}", archive.size(), archive.size() - 1) },
        { [&] { channel_.set(archive_path, Channel::text(200, archive + archive)); },
            fmt::format("bundle size mismatch: expected {}, received {}", archive.size(), 2 * archive.size()) },
        { [&] { channel_.set(archive_path, Channel::text(200, std::string(archive.size(), 'x'))); },
            "bundle SHA-256 mismatch" },
        { with_site({ { "readme.txt", "" } }), "extracted bundle is invalid: read " },
        { with_site({ { "index.html", "page" } }),
            "extracted bundle is invalid: root index.html has no _nuxt asset references" },
        { with_site({ { "a", "" }, { "a/b", "" } }), "extract: mkdir parent: " },
    };
    for (auto const& [change, reason] : cases) {
        // Publishing a good version 2 first undoes the previous case, so each case has exactly one
        // defect.
        channel_.publish(testing::manifest_of("2", archive), archive);
        change();
        window_.take();
        log_.take();
        check();
        // Dropping the closing quote turns the encoded reason into a prefix, since the real
        // message may continue with details.
        auto const quoted = json::encode(reason);
        EXPECT_THAT(window_.take(),
            ElementsAre("web-bundle://checking null",
                StartsWith("web-bundle://unavailable {\"reason\":" + quoted.substr(0, quoted.size() - 1))));
        EXPECT_THAT(log_.take(), Contains(StartsWith("[web-bundle] background update check failed: " + reason)));
        // The reason appears in the event and the log, but not in the status.
        EXPECT_EQ(status(), R"({"state":"unavailable","version":null,"reason":null,"minimumShellVersion":null})");
        EXPECT_FALSE(std::filesystem::exists(cache_ / ".staging-2")) << reason;
        EXPECT_EQ(marker("active"), "1");
    }
    EXPECT_EQ(bundles_.served_bundle(), cache_ / "1");

    // The next check starts from the beginning.
    channel_.publish("2");
    // Version 2 now installs, so the failed attempts left nothing behind that blocks it.
    check();
    EXPECT_EQ(marker("active"), "2");
}

TEST_F(WebBundlesTest, TimesOutSeparatelyForHeadersAndBody)
{
    channel_.publish("1");
    testing::TestClock clock;
    bool sends_headers = false; // whether the headers arrive just before the timeout
    auto const stalling
        = [&](Context const& context, http::ClientRequest const& request) -> Result<http::ClientResponse> {
        // The manifest comes from the channel as usual. Only the archive download stalls.
        if (!request.url.ends_with(".zip"))
            return channel_.fetch(context, request);
        EXPECT_EQ(clock.waitForSleeper(), 20s);
        if (sends_headers) {
            clock.advance(19s);
            request.onHeaders({ .status = 200 });
            // After 19 s of the 20 s, the sleeper has 1 s left. The loop waits until that changes,
            // because the new wait for the body may begin a little after onHeaders() returns.
            // Without it, the next line could still see the old wait. The 60 s limit keeps a
            // broken implementation from hanging the test.
            for (auto const limit = context.withTimeout(60s); clock.waitForSleeper() == 1s && limit.sleep(1ms);) { }
            EXPECT_EQ(clock.waitForSleeper(), 20s);
        }
        // With headers, this is 39 s after the start in test time, so a single limit for the whole
        // request would not pass.
        clock.advance(20s);
        TRY(context.sleep(60s));
        return fail("never given up");
    };
    WebBundles bundles(home_.path(), window_, tasks_, log_, stalling, clock);

    bundles.run_background_web_bundle_check(Context::background());
    EXPECT_THAT(window_.take(), Contains(HasSubstr("fetch bundle: timed out after 20 s")));
    // The first attempt installed nothing, so the second check downloads the archive again.
    sends_headers = true;
    bundles.run_background_web_bundle_check(Context::background());
    EXPECT_THAT(window_.take(), Contains(HasSubstr("read bundle bytes: timed out after 20 s")));
}

TEST_F(WebBundlesTest, AManualCheckReloadsTheMainWindowWhenItAppliesSomething)
{
    channel_.publish("1");
    bundles_.run_manual_web_bundle_check(Context::background());
    EXPECT_THAT(window_.take(),
        ElementsAre("web-bundle://checking null", HasSubstr("updated"), "clear HTTP cache", "reload main"));
    EXPECT_EQ(bundles_.served_bundle(), cache_ / "1");

    channel_.set("/desktop-bundle/v2/manifest.json", Channel::text(404, ""));
    bundles_.run_manual_web_bundle_check(Context::background());
    // A failed check neither clears the HTTP cache nor reloads the window.
    EXPECT_THAT(window_.take(), ElementsAre("web-bundle://checking null", HasSubstr("unavailable")));
    EXPECT_THAT(log_.take(), Contains(HasSubstr("manual update check failed: manifest status: HTTP 404")));
}

TEST_F(WebBundlesTest, ChecksAreSerialised)
{
    channel_.publish("1");
    bundles_.web_bundle_check_now();
    bundles_.web_bundle_check_now();
    // The events are complete only after both tasks have ended, so the join must come before
    // take().
    EXPECT_THAT(tasks_.join(60s), IsEmpty());
    // The second check starts after the first has installed version 1 and therefore finds it up to
    // date. Overlapping checks could report "checking" twice in a row.
    EXPECT_THAT(window_.take(),
        ElementsAre("web-bundle://checking null", HasSubstr("updated"), "web-bundle://checking null",
            "web-bundle://up-to-date null"));
}

TEST_F(WebBundlesTest, WorksWithoutACacheFolder)
{
    // The constructor accepts the failed folder lookup. Its error surfaces on use: selection falls
    // back to the built-in pages, and a check reports it as the reason.
    WebBundles no_cache(fail("no home"), window_, tasks_, log_);
    EXPECT_EQ(no_cache.served_bundle(), std::nullopt);
    EXPECT_THAT(log_.take(), ElementsAre("[web-bundle] using embedded asset resolver (app_local_data_dir: no home)"));
    no_cache.run_background_web_bundle_check(Context::background());
    EXPECT_THAT(window_.take(), Contains(HasSubstr("app_local_data_dir: no home")));
}

} // namespace
} // namespace zelvik
