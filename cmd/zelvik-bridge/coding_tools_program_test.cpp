// Turns on a coding tool through the real daemon, and what becomes of the tool.

#include "base/log.h"
#include "device/device.h"
#include "lib/sealedbox/test_seal.h"
#include "test_runtime_program.h"
#include "testing/fake_codex/fake_codex.h"
#include "testing/script.h"

#include <future>

namespace zelvik {
namespace {

using namespace std::chrono_literals;
using ::testing::Contains;
using ::testing::HasSubstr;
using ::testing::StartsWith;

// Puts either a scripted fake of Codex or a plain shell script at bin/codex in the test's home,
// runs the real daemon on it, and judges the clean-up by the processes that still have this home
// in their environment. A test installs the tool before it starts the daemon, unless the late
// installation is what it tests.
class CodingToolProgram : public testing::RuntimeProgram {
protected:
    // Like npm's wrappers, the program on PATH runs the real one as its child. It also starts another process.
    void installCodex(std::vector<testing::CodexStep> steps, std::string_view other = "/bin/sleep 1000")
    {
        codex.emplace(home / "codex", testing::CodexScript { .turns = { { .steps = std::move(steps) } } });
        // The first placeholder is the extra process, the second the fake. The extra process
        // starts in the background, and only for app-server, so that short calls such as --version
        // leave nothing running. The exit line keeps the shell alive as the parent, since a shell
        // may otherwise replace itself with its last command.
        constexpr auto wrapper = R"([ "$1" != app-server ] || {} &
'{}' "$@"
exit $?)";
        testing::addProgram(home / "bin/codex", fmt::format(wrapper, other, codex->program().string()));
    }

    // Works on a chat until it is killed, and has created the file "started" by then.
    void installHangingCodex() const
    {
        // The probes for version and login succeed and app-server fails, each before the file is
        // touched, so "started" appears only once a chat runs. The setsid gives the first sleep a
        // session of its own, where a signal to the tool's process group doesn't reach it.
        testing::addProgram(home / "bin/codex", R"(PATH=/usr/bin:/bin
case "$*" in --version) echo 1; exit;; 'login status') exit;; app-server) exit 1;; esac
setsid sleep 1000 &
touch "$HOME/started"
sleep 1000)");
    }

    static bool waitUntil(std::function<bool()> const& condition)
    {
        auto const limit = Context::background().withTimeout(20s);
        while (!condition() && limit.sleep(5ms)) { }
        return condition();
    }

    void admitCodex() { admit("codex-desktop", { { "PermissionPosture", "auto" }, { "ToolProfile", "general" } }); }

    // What runs in this test's home besides the daemon.
    std::vector<ProcessInfo> tools()
    {
        auto processes = ownProcesses();
        // Goes by the inherited HOME and not by the parent, so a process that has moved to another
        // session or outlived its wrapper is still found.
        std::erase_if(processes, [&](ProcessInfo const& process) {
            return environmentOf(process.id, "HOME") != home.path() || process.id == daemon->process().id();
        });
        return processes;
    }

    bool waitForTools(std::size_t count)
    {
        auto const context = Context::background().withTimeout(20s);
        while (tools().size() != count && context.sleep(5ms)) { }
        return tools().size() == count;
    }

    // Set by installCodex() only; installHangingCodex() leaves it empty.
    std::optional<testing::FakeCodex> codex;
};

TEST_F(CodingToolProgram, AToolThatIsKilledInMidTurnFailsTheTurnOnly)
{
    installCodex({ { .text = "Working" }, { .hang = true } });
    startDaemon();
    signIn();
    admitCodex();
    // The 3 covers the user's message, the running status and the delta, the first three events in
    // the list below, so the tool has already begun its answer when it is killed.
    auto const seen = turn("killed", 3, [&] {
        for (auto const& tool : tools()) {
            // Kills the fake alone, not its wrapper or the sleep beside it. The daemon has to end
            // those, which the wait for zero tools checks.
            if (tool.program.filename() == "fake-codex")
                killProcessTree(tool.id);
        }
        return true;
    });
    EXPECT_THAT(testing::outline(seen),
        ::testing::ElementsAre("message.completed Hi", "status.changed running", "message.delta Working",
            "error provider", "status.changed failed"));
    EXPECT_TRUE(waitForTools(0)) << "the wrapper and what it has started";

    auto const thread = codex->messages("thread/start").at(0).params;
    EXPECT_THAT(json::encode(thread), HasSubstr("--mcp-context"));
    auto const workspace = data / "ai-runtime/providers/workspace";
    EXPECT_TRUE(std::filesystem::is_empty(workspace)) << "the context file is removed";
    EXPECT_EQ(send("GET", "/ai-runtime/provider-instance/")->status, 200);
}

TEST_F(CodingToolProgram, NothingIsLeftWhenTheBridgeEndsInMidTurn)
{
    // With setsid the extra process leaves the wrapper's session, so ending the wrapper's process
    // group would not be enough.
    installCodex({ { .text = "Working" }, { .hang = true } }, "/usr/bin/setsid /bin/sleep 1000");
    startDaemon();
    signIn();
    admitCodex();
    http::Headers token;
    token.set("Authorization", "Bearer " + config().shutdown_token);
    turn("cut off", 3, [&] {
        EXPECT_GE(tools().size(), 3u);
        return daemon->send("POST", "/internal/shutdown", {}, token).status == 202;
    });
    EXPECT_EQ(daemon->waitForExit(), 0);
    // Checked without waiting: the daemon has to end its tools before it exits itself.
    EXPECT_TRUE(tools().empty());
}

TEST_F(CodingToolProgram, NothingIsLeftWhenTheBridgeIsKilledInMidTurn)
{
    installCodex({ { .text = "Working" }, { .hang = true } });
    startDaemon();
    signIn();
    admitCodex();
    turn("cut off", 3, [&] {
        EXPECT_GE(tools().size(), 3u);
        // A killed daemon can't clean up, so the tools have to go without its help, and the check
        // afterwards has to wait for them.
        daemon->process().kill();
        return true;
    });
    EXPECT_TRUE(waitForTools(0));
}

TEST_F(CodingToolProgram, NothingIsLeftWhenTheBridgeEndsInMidChat)
{
    installHangingCodex();
    startDaemon();
    // The request stays open as long as the chat, so it runs on another thread while this one
    // shuts the daemon down.
    auto asking = std::async(std::launch::async, [&] {
        return daemon->send(
            "POST", "/code-agent/chat", R"({"cli":"codex","messages":[{"role":"user","content":"Hi"}]})");
    });
    EXPECT_TRUE(waitUntil([&] { return std::filesystem::exists(home / "started"); }));
    EXPECT_FALSE(std::filesystem::is_empty(data / "chat-cli"));

    http::Headers token;
    token.set("Authorization", "Bearer " + config().shutdown_token);
    EXPECT_EQ(daemon->send("POST", "/internal/shutdown", {}, token).status, 202);
    EXPECT_THAT(asking.get().body, HasSubstr("[DONE]"));
    EXPECT_EQ(daemon->waitForExit(), 0);
    EXPECT_TRUE(tools().empty());
    EXPECT_TRUE(std::filesystem::is_empty(data / "chat-cli"));
}

TEST_F(CodingToolProgram, TheNextStartRemovesTheSecretsOfAKilledBridge)
{
    installHangingCodex();
    // A temporary folder of its own lets the test list what the daemon leaves there, without files
    // of other programs.
    Path const temporary = home / "temporary";
    ASSERT_TRUE(makeFolder(temporary, Access::Private));
    auto const filesIn = [](Path const& folder) {
        std::vector<std::string> names;
        for (auto const& entry : std::filesystem::directory_iterator(folder))
            names.push_back(entry.path().filename());
        return names;
    };
    startDaemon({ "TMPDIR=" + temporary.native() });
    auto const deviceKey = device::loadKeys(data, silentLog()).sealing.value();
    json::Object const picture { { "Name", "a" }, { "ContentType", "image/png" }, { "Data", "iVBORw0KGgo=" } };
    json::Object const question { { "role", "user" }, { "content", "Hi" } };
    json::Object const credential { { "SchemaVersion", 1 }, { "AdapterID", "codex-cli" },
        { "Format", "codex.auth-json.v1" }, { "SealedPayload", testing::sealFor(deviceKey, R"({"key":"secret"})") } };
    json::Object const agent { { "AdapterID", "codex-cli" }, { "Credential", credential } };
    json::Object const chat { { "messages", json::Array { question } }, { "Images", json::Array { picture } },
        { "Execution", json::Object { { "ProtocolVersion", 2 }, { "Agent", agent } } } };
    auto asking = std::async(
        std::launch::async, [&] { return daemon->send("POST", "/code-agent/chat", json::encode(json::Value(chat))); });
    EXPECT_TRUE(waitUntil([&] { return std::filesystem::exists(home / "started"); }));
    // Killed while the tool runs, the daemon leaves its files behind. The result of the request
    // doesn't matter, but the thread has to end before the files are listed.
    daemon->process().kill();
    (void)asking.get();
    EXPECT_THAT(filesIn(temporary), Contains(StartsWith("zelvik-personal-subscription-")));
    EXPECT_THAT(filesIn(data / "chat-cli"),
        AllOf(Contains(StartsWith("codex-chat-image-")), Contains(StartsWith(".zelvik-mcp-context-"))));

    startDaemon({ "TMPDIR=" + temporary.native() });
    // Waits, since the start may return before the old files are gone.
    EXPECT_TRUE(waitUntil([&] { return filesIn(temporary).empty() && filesIn(data / "chat-cli").empty(); }));
}

TEST_F(CodingToolProgram, AnAnswerArrivesAsItWasWritten)
{
    // Mixes a link, an absolute path, a code comment and an assignment to a token, so a change to
    // text of such a kind on its way would show.
    std::string const answer = R"(See [Watering rota](/documents/12) and `/etc/hosts`:

```js
// the clock
const token = getToken() / 2
```)";
    installCodex({ { .text = answer } });
    startDaemon();
    signIn();
    admitCodex();
    std::string streamed;
    for (auto const& event : turn("written")) {
        if (event.Kind == "message.delta")
            streamed += event.Data.Text;
        // The user's own message also arrives as message.completed, so it is left out.
        if (event.Kind == "message.completed" && event.Data.Role != "user") {
            EXPECT_EQ(event.Data.Text, answer);
        }
    }
    EXPECT_EQ(streamed, answer);
}

// The desktop shell names a folder for OpenCode that need not exist.
TEST_F(CodingToolProgram, OpenCodeIsFoundWhereItsInstallerPutsIt)
{
    testing::addProgram(home / ".opencode/bin/opencode",
        R"(case "$*" in --version) echo 1.17.19;; 'auth list') echo '1 credentials';; esac)");
    startDaemon({ "OPENCODE_DIR=" + (home / "missing").native() });
    EXPECT_THAT(send("GET", "/setup/adapters")->body,
        HasSubstr(R"("id":"opencode","label":"OpenCode","installed":true,"signed_in":true)"));
}

TEST_F(CodingToolProgram, AToolThatIsInstalledLaterIsFoundByTheNextRegistration)
{
    startDaemon();
    signIn();
    // Asks for a refresh each time, so the second "unavailable" below shows that a refresh alone
    // doesn't look for the program again; the PUT does.
    auto const codexState = [&] {
        auto const instances = json::decode<std::vector<airuntimeprotocol::ProviderInstance>>(
            send("GET", "/ai-runtime/provider-instance/?refresh=true")->body)
                                   .value();
        for (auto const& instance : instances) {
            if (instance.ID == "codex-desktop")
                return fmt::format("{} {}", instance.Health.State, instance.Models.size());
        }
        return std::string("not registered");
    };
    EXPECT_EQ(codexState(), "unavailable 0");
    installCodex({});
    EXPECT_EQ(codexState(), "unavailable 0");
    EXPECT_EQ(send("PUT", "/config/dev-environment", "{}")->status, 200);
    EXPECT_EQ(codexState(), "ready 1");
    admitCodex();
}

} // namespace
} // namespace zelvik
