/*
 * Runs the whole update flow against a loopback server, with a real child process as the bridge
 * and a shell script as the installer. Each test publishes a release, runs the flow and compares
 * what the fake window and the log recorded. A thread advances the test clock meanwhile, so pauses
 * and timeouts pass quickly. The fixture starts a bridge before each test and clears both records,
 * so a test sees only its own lines.
 */
#include "lib/update/update_flow.h"

#include "base/crypto.h"
#include "base/text.h"
#include "common/test_service.h"
#include "common/test_window.h"
#include "testing/recorded_log.h"
#include "testing/temporary_home.h"
#include "testing/test_clock.h"

#include <gmock/gmock.h>
#include <sodium.h>

namespace zelvik {
namespace {

using namespace std::chrono_literals;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::StartsWith;

// Signs packages as minisign does.
class Publisher {
public:
    std::string public_key() const
    {
        // A libsodium secret key is 64 bytes long, and its second half is the public key.
        auto const key = crypto::base64("Ed" + id_ + private_key_.substr(32));
        // The key file is encoded as a whole once more, in the form that the Updater is given
        // here.
        return crypto::base64("untrusted comment: a key for one test\n" + key + "\n");
    }

    std::string sign(std::string const& package) const
    {
        std::string digest(64, '\0');
        crypto_generichash(reinterpret_cast<unsigned char*>(digest.data()), digest.size(),
            reinterpret_cast<unsigned char const*>(package.data()), package.size(), nullptr, 0);
        // Signs the digest and not the package, which is what the tag "ED" below stands for.
        auto const signature = crypto::sign(private_key_, digest).value();
        auto const comment = "for a test";
        // Builds the four lines that MinisignKey::verify() expects. The last signature covers the
        // raw signature and the bare comment, without "trusted comment: ".
        return "untrusted comment: none\n" + crypto::base64("ED" + id_ + signature) + "\ntrusted comment: " + comment
            + "\n" + crypto::base64(crypto::sign(private_key_, signature + comment).value()) + "\n";
    }

private:
    std::string const private_key_ = crypto::newSigningKey().value();
    // Must be 8 characters long, as the parser takes exactly that many bytes for the ID.
    std::string const id_ = "12345678";
};

// Runs a fake bridge and redirects requests for the update host to a loopback server.
class UpdateFlowTest : public ::testing::Test {
protected:
    UpdateFlowTest()
    {
        Path const program = paths_.bridge_program().value();
        EXPECT_TRUE(makeFolder(program.parent_path(), Access::Private));
        // Stands in for the bridge: it prints a line that the tests can wait for, then stays alive
        // until it is stopped.
        EXPECT_TRUE(createFile(program, "#!/bin/sh\necho ready; exec sleep 1000\n", Access::Private));
        // The file must be executable, or the supervisor couldn't start it.
        std::filesystem::permissions(program, std::filesystem::perms::owner_all);
        supervisor_.start_bridge_sidecar();
        expect_new_bridge();
    }
    ~UpdateFlowTest() override
    {
        // Shutting down comes first, so that the bridge's tasks can end. Joining then makes sure
        // that no task still uses the fixture's members when they are destroyed.
        supervisor_.shut_down();
        EXPECT_THAT(tasks_.join(60s), IsEmpty());
    }

    // Waits until the bridge's first line arrives, then empties both records. Anything a test
    // wants to check in them must be checked before this call.
    void expect_new_bridge()
    {
        EXPECT_TRUE(window_.wait_for("bridge-log \"ready\""));
        window_.take();
        output_.take();
    }

    void publish(std::string const& version, std::string const& package)
    {
        // The signature always fits the package, so tests that need a mismatch call offer()
        // themselves.
        offer({ { "version", version }, { "notes", "It is *faster*." }, { "url", package_url_ },
            { "signature", publisher_.sign(package) } });
        service_.on_request("/package", 200, package);
    }
    void offer(json::Object const& release)
    {
        service_.on_request("/desktop/latest/updater.json", 200, json::encode(json::Value(release)));
    }

    // Runs the flow and returns its error text. The clock advances by `step` every millisecond.
    std::string update(Duration step = 10ms)
    {
        // With the default step, the flow's pause of 500 ms takes about 50 rounds. On return, the
        // thread's destructor asks it to stop and joins it.
        std::jthread const time([&](std::stop_token const& stop) {
            for (; !stop.stop_requested(); std::this_thread::sleep_for(1ms))
                clock_.advance(step);
        });
        auto const done = updates_.check_for_updates_now(Context::background());
        return done ? "" : done.error().text();
    }

    Result<http::ClientResponse> fetch(Context const& context, http::ClientRequest request) const
    {
        // The updater's own rule is applied to the original address. It is then removed, because
        // the loopback address is plain HTTP and a rule that demands HTTPS would refuse it.
        TRY(request.allowUrl(request.url));
        request.allowUrl = nullptr;
        request.url
            = text::replaceAll(request.url, "https://" + host_, fmt::format("http://127.0.0.1:{}", service_.port()));
        return http::send(context, request);
    }

    std::string const host_ { text::split(UPDATE_ENDPOINT, '/')[2] };
    Publisher const publisher_;
    std::string const package_url_ = "https://" + host_ + "/package";
    testing::TestService service_;

    testing::TemporaryHome home_;
    BridgePaths const paths_ { home_ / "program", home_ / "data", home_ / "config.json" };
    testing::TestWindow window_;
    testing::RecordedLog output_;
    testing::TestClock clock_;
    Tasks tasks_ { Context::background(), silentLog() };
    BridgeSupervisor supervisor_ { paths_, window_, tasks_, silentLog() };
    // Declared last because it holds references to the members above and uses the publisher's key
    // when it is constructed.
    UpdateFlow updates_ { window_, supervisor_, tasks_, output_, clock_,
        Updater([this](auto& context, auto& request) { return fetch(context, request); }, clock_,
            publisher_.public_key()) };
};

TEST_F(UpdateFlowTest, AManualCheckReportsThatThereIsNoUpdate)
{
    // An older release and the running version must both count as no update. The package can be
    // empty because it is never fetched.
    for (auto const version : { "1.0.79", "1.0.80" }) {
        publish(version, "");
        EXPECT_EQ(update(), "");
        EXPECT_THAT(output_.take(), ElementsAre("[updater] already on latest version (1.0.80)"));
        EXPECT_THAT(window_.take(),
            ElementsAre("info Up to date: Zelvik 1.0.80 is the latest version.\n\nNothing to install."));
    }
}

TEST_F(UpdateFlowTest, ChangesNothingWhenTheUserDeclines)
{
    publish("1.0.81", "");
    window_.confirms = false;
    EXPECT_EQ(update(), "");
    // The one question is all that the window recorded: no bridge was stopped and no error shown.
    EXPECT_THAT(window_.take(),
        ElementsAre("ask Update available: Zelvik 1.0.81 is available (you have 1.0.80).\n\nInstall the update now? "
                    "The app will restart when it's done. (It is *faster*.) [Install|Later]"));
    EXPECT_THAT(output_.take(),
        ElementsAre("[updater] update available: 1.0.80 -> 1.0.81", "[updater] user dismissed update prompt"));
}

TEST_F(UpdateFlowTest, StartsTheInstallerAndExits)
{
    // The installer records its own permissions and deletes itself.
    auto const report = (home_ / "report").native();
    auto const package = "#!/bin/sh\nstat -c %a \"$0\" \"${0%/*}\" >'" + report + "'\nrm -r \"${0%/*}\"\nmkfifo '"
        + report + ".end'\n";
    publish("1.1.0", package);
    EXPECT_EQ(update(), "");
    EXPECT_THAT(output_.take(),
        ElementsAre("[updater] update available: 1.0.80 -> 1.1.0",
            "[updater] shutting down bridge sidecar before installer hand-off",
            fmt::format("[updater] downloaded {0}/{0} bytes", package.size()),
            "[updater] download complete, installing"));
    EXPECT_TRUE(window_.wait_for("exit 0"));
    EXPECT_TRUE(window_.wait_for("bridge-terminated null"));
    // The installer outlives the call to update(), so the test has to wait for its last step.
    while (!std::filesystem::exists(report + ".end"))
        std::this_thread::sleep_for(1ms);
    // One line for the script and one for its folder: both are open to their owner alone.
    EXPECT_EQ(readFile(report).value(), "700\n700\n");
}

TEST_F(UpdateFlowTest, RestartsTheBridgeAfterAFailure)
{
    // Waiting for a new bridge after each failure proves that it was restarted, and clears the
    // records for the next case.
    auto const run = [&](std::string const& error, Duration step = 10ms) {
        EXPECT_THAT(update(step), StartsWith(error));
        expect_new_bridge();
    };
    // The text is signed properly but isn't a program, so the failure comes from starting it.
    publish("1.1.0", "no program");
    run("start /"); // the signature is valid

    auto const signature = publisher_.sign("the package");
    // The server still sends "no program", which this signature wasn't made for. The release also
    // has no notes, so those are optional.
    offer({ { "version", "1.1.0" }, { "url", package_url_ }, { "signature", signature } });
    EXPECT_EQ(update(), "signature: it does not match");
    // Checked before expect_new_bridge(), which would discard the dialog's line.
    EXPECT_TRUE(window_.wait_for("warn The update was not installed: You still have Zelvik 1.0.80. Try again later.\n\n"
                                 "What went wrong: signature: it does not match"));
    // The download was complete, so the signature is checked in the installing step.
    EXPECT_THAT(output_.take(), Contains("[updater] download complete, installing"));
    expect_new_bridge();

    offer({ { "version", "1.1.0" }, { "url", "http://" + host_ }, { "signature", signature } });
    run("download the update: refusing the unprotected address http://");

    publish("1.1.0", "package");
    service_.on_request("/package", 404, "");
    run("download the update: HTTP 404 Not Found");

    // Announces 1000 bytes but sends three and closes, so the download must not pass for complete.
    service_.on_request("/package", [](http::Request&, http::Reply& reply) {
        auto const connection = reply.takeOver().value();
        (void)connection->write("HTTP/1.1 200 OK\r\nContent-Length: 1000\r\n\r\nabc");
        connection->close();
    });
    run("download the update: ");

    service_.on_request("/package", [](http::Request& request, http::Reply& reply) { // then stalls
        (void)reply.begin(200);
        (void)reply.write("abc");
        (void)request.context.sleep(1h);
    });
    // Steps of a second bring the download's time limit about quickly on the test clock.
    run("download the update: nothing more comes", 1s);
}

TEST_F(UpdateFlowTest, OnlyChecksThatTheUserAskedForShowAFailure)
{
    auto const run = [&](void (UpdateFlow::*check)()) {
        (updates_.*check)();
        // The checks run in the background, so this polls until the task has logged something.
        while (true) {
            if (auto const lines = output_.take(); !lines.empty())
                return lines.front();
        }
    };
    publish("1.0.80", "");
    EXPECT_EQ(run(&UpdateFlow::launch_update_check), "[updater] already on latest version (1.0.80)");
    // The release can be fetched, but its version isn't a number, so reading it fails.
    publish("newest", "");
    EXPECT_THAT(run(&UpdateFlow::launch_update_check), StartsWith("[updater] check failed: read the newest release: "));
    EXPECT_THAT(window_.take(), IsEmpty());
    EXPECT_THAT(run(&UpdateFlow::manual_update_check), StartsWith("[updater] manual check failed: "));
    // The log line is written before the dialog opens, so the dialog has to be waited for.
    EXPECT_TRUE(window_.wait_for("warn No update found: This build has no update service. To update it, build a newer "
                                 "version."));
}

} // namespace
} // namespace zelvik
