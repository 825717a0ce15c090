// One turn on each coding tool, from the provider through the adapter to a fake of the tool.

#include "providers/tool_providers.h"

#include "launch/claude_helper.h"
#include "platform/system.h"
#include "providers/installed_tool.h"
#include "testing/cloud.h"
#include "testing/fake_adapter.h"
#include "testing/fake_codex/fake_codex.h"
#include "testing/fake_cursor_agent.h"
#include "testing/fake_opencode.h"
#include "testing/recorded_log.h"
#include "testing/script.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>

namespace zelvik::providers {
namespace {

using namespace airuntimeprotocol;
using namespace std::chrono_literals;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::StartsWith;

// Sets up one turn with a picture attached, on a home folder and a cloud that exist only for the
// test. The services keep references to the config, launcher, nonces, tasks and log, so those are
// declared before them and destroyed after them.
struct ToolProvidersTest : ::testing::Test {
    ToolProvidersTest()
    {
        EXPECT_TRUE(services.createFolders());
        EXPECT_TRUE(makeFolder(home / "bin", Access::Private));
        // PATH names only the temporary bin folder, so the machine's own node has to be linked
        // into it. The tools get there one by one, in the tests that need them.
        std::filesystem::create_symlink(findProgram("node").value(), home / "bin/node");
        // The attachment "file-12" takes two requests: the first, for file 12, returns a URL on
        // the same fake cloud, and the second fetches the picture there.
        cloud.script("/file/12/url",
            { .body = json::encode(json::Object {
                  { "ID", 12 }, { "ContentType", "image/png" }, { "URL", cloud.base() + "/picture" } }) });
        cloud.script("/picture", { .body = "picture" });
        request.PermissionPosture = "auto";
        request.ToolProfileID = "general";
        request.Attachments = { { .ID = "file-12", .Kind = "image", .ContentType = "image/png" } };
    }

    ~ToolProvidersTest() override
    {
        // Turns still running are told to stop first, then the provider is closed, and the tasks
        // are joined last. All this happens here because the tasks may still use members that are
        // destroyed right after this body.
        lifetime.cancel();
        if (provider) {
            EXPECT_TRUE(provider->Close());
        }
        tasks.join(30s);
    }

    // Checks that the tool is ready, runs the turn, and returns its answer.
    std::string runTurn(std::shared_ptr<managedProviderAdapter> tested)
    {
        // Kept in the fixture so that the destructor can close it, also when a check fails
        // half-way.
        provider = std::move(tested);
        auto const instance = provider->Describe(context).value();
        // State and message are compared as one text, so a tool that is not ready shows its reason
        // in the failure.
        EXPECT_EQ(instance.Health.State + instance.Health.Message, "ready");
        EXPECT_EQ(instance.Provider, provider->base().Provider);
        EXPECT_EQ(instance.RunnerID, "desktop:install-1");
        auto handle = provider->Start(context, request);
        if (!handle)
            return handle.error().text();
        // The last completed message or error wins. Errors are returned like answers, so that a
        // failed comparison in a test prints what went wrong.
        std::string answer;
        for (auto const& event : testing::readAllEvents(handle->Events)) {
            if (event.Kind == EventKind::messageCompleted)
                answer = event.Data.Text;
            if (event.Kind == EventKind::error)
                answer = event.Data.Message;
        }
        return answer;
    }

    // The commands that a turn asks the user about. All get the same answer.
    std::vector<std::string> commandsAskedAbout(std::shared_ptr<managedProviderAdapter> tested,
        std::string const& decision = "deny", std::string const& scope = "once")
    {
        // The argument may be the fixture's own provider: it was copied into the parameter, so
        // moving it back continues with the same one. That is how a test runs a second turn.
        provider = std::move(tested);
        request.Attachments.clear();
        auto handle = provider->Start(context, request).value();
        std::vector<std::string> commands;
        // Reads until the events end or the context's time is up. Each request is answered before
        // the next event is read, so a tool that waits for its answer can go on.
        while (auto const event = handle.Events.next(context)) {
            if (event->Kind != EventKind::approvalRequested)
                continue;
            commands.push_back(event->Data.Approval->Command);
            EXPECT_TRUE(provider->ResolveApproval(
                context, request.SegmentID, { event->Data.Approval->RequestID, decision, scope }));
        }
        return commands;
    }

    // One limit for the whole test, including the loops that wait for a tool, so that a tool that
    // hangs fails the test instead of blocking it.
    Context const context = Context::background().withTimeout(50s);
    testing::TemporaryHome home;
    testing::Cloud cloud;
    ConfigStore config { home / "config.json",
        { .api_base = cloud.base(), .access_token = cloud.token, .local_data_dir = (home / "data").string() } };
    testing::RecordedLog log;
    launch::ToolLauncher launcher { log,
        launch::Environment({ "HOME=" + home.path().string(), "PATH=" + (home / "bin").string(),
            "CLAUDE_CODE_OAUTH_TOKEN=dummy", "ZELVIK_CLAUDE_HELPER_DIR=" ZELVIK_CLAUDE_HELPER_DIR }) };
    builder::ToolNonces nonces;
    Cancellation lifetime { Context::background() };
    Tasks tasks { lifetime.context(), log };
    ToolServices services { config, "desktop:install-1", launcher, nonces, lifetime.context(), tasks, log, log,
        systemClock() };
    ExecutionRequest request = testing::sampleExecutionRequest();
    std::shared_ptr<managedProviderAdapter> provider;
};

// The profile "general" is enough to give the turn Zelvik's tools. The fake's answer to
// "arguments" must therefore contain the option that TurnTools puts before the context file.
TEST_F(ToolProvidersTest, Claude)
{
    std::filesystem::create_symlink(ZELVIK_FAKE_CLAUDE, home / "bin/claude");
    request.Input = "arguments";
    EXPECT_THAT(runTurn(newManagedClaudeProvider(services)), HasSubstr("--mcp-context"));
}

TEST_F(ToolProvidersTest, ARunMayAskAUserWhoIsAwayForDays)
{
    std::filesystem::create_symlink(ZELVIK_FAKE_CLAUDE, home / "bin/claude");
    testing::FakeCodex const codex(home / "bin");
    request.Input = "arguments";
    request.Environment = { { "ZELVIK_RUN_ID", "r1" } };
    // Both tools get the same limit in their own unit: 2147483647 milliseconds, the largest signed
    // 32-bit number, are 2147483 whole seconds, or almost 25 days.
    EXPECT_THAT(runTurn(newManagedClaudeProvider(services)), HasSubstr("2147483647"));
    runTurn(newManagedCodexProvider(services));
    EXPECT_THAT(json::encode(codex.messages("thread/start").at(0).params), HasSubstr(R"("tool_timeout_sec":2147483})"));
}

TEST_F(ToolProvidersTest, ClaudeWithoutNodeSaysWhatIsMissing)
{
    // This program answers the version check and succeeds silently at anything else, so Claude
    // itself is found and the missing node is the only thing left to report.
    testing::addProgram(home / "bin/claude", R"sh([ "$1" != --version ] || echo "2.1.224 (Claude Code)")sh");
    std::filesystem::remove(home / "bin/node");
    provider = newManagedClaudeProvider(services);
    EXPECT_EQ(provider->Describe(context)->Health.Message, launch::errNodeNotFound.message());
}

TEST_F(ToolProvidersTest, AToolThatFailsDuringItsUpdateIsFoundAgain)
{
    testing::addProgram(home / "bin/codex", "exit 1");
    provider = newManagedCodexProvider(services);
    EXPECT_EQ(provider->Describe(context)->Health.State, "unavailable");
    std::filesystem::remove(home / "bin/codex");
    testing::FakeCodex const codex(home / "bin");
    // The new program need not be noticed at once, so this asks again every 100 ms. When the
    // context's time is up, sleep returns false and the test fails instead of looping forever.
    while (!provider->Describe(context)->Health.ready())
        ASSERT_TRUE(context.sleep(100ms));
}

TEST_F(ToolProvidersTest, Codex)
{
    testing::FakeCodex const codex(home / "bin");
    EXPECT_EQ(runTurn(newManagedCodexProvider(services)), "Hello from Codex");
    EXPECT_THAT(json::encode(codex.messages("thread/start").at(0).params),
        HasSubstr(R"("mcp_servers":{"zelvik":{"args":["--mode","stdio","--mcp-context")"));
    // Codex gets the path of the downloaded picture, which lies in the attachments folder of the
    // services.
    EXPECT_THAT(json::encode(codex.messages("turn/start").at(0).params),
        HasSubstr(R"({"path":")" + (services.root / "attachments/").string()));

    // The one request for the picture comes from the first turn. That the count stays at 1 shows
    // that the refused turn did not download anything.
    request.Attachments[0].Kind = "pdf";
    EXPECT_FALSE(provider->Start(context, request));
    EXPECT_EQ(cloud.requests("/picture").size(), 1u) << "Codex only accepts images";
}

TEST_F(ToolProvidersTest, CodexLeavesItsSandboxOnlyWhenTheUserAllowsIt)
{
    auto const ask = [](char const* command) -> testing::CodexStep {
        return { .method = "item/commandExecution/requestApproval",
            .params = { { "itemId", command }, { "command", command } },
            .request = true };
    };
    // Both turns ask about the same two commands. In the first, both are allowed for the session,
    // so whatever the second still asks about is not covered by such an answer.
    auto const turn = testing::CodexTurn { .steps = { ask("npm test"), ask("git push") } };
    testing::FakeCodex const codex(home / "bin", { .turns = { turn, turn } });
    EXPECT_THAT(
        commandsAskedAbout(newManagedCodexProvider(services), "allow", "session"), ElementsAre("npm test", "git push"));
    // "npm test" no longer appears, because the session's answer covers it. "git push" is asked
    // about again although it got the same answer.
    EXPECT_THAT(commandsAskedAbout(provider), ElementsAre("git push")) << "A rule refuses it";
}

TEST_F(ToolProvidersTest, CursorAsksUnderAutoOnlyWhatTheSafetyFloorCovers)
{
    // The doubled braces are fmt's way to write single ones. The command goes into the JSON
    // unescaped, so it must not contain quotes or backslashes.
    auto const ask = [](std::string_view command) {
        return testing::CursorAgentStep { .request = "session/request_permission",
            .params
            = { fmt::format(R"({{"toolCall":{{"toolCallId":"1","kind":"execute","rawInput":{{"command":"{}"}}}},)"
                            R"("options":[{{"optionId":"once","name":"Allow","kind":"allow_once"}},)"
                            R"({{"optionId":"no","name":"Reject","kind":"reject_once"}}]}})",
                command) } };
    };
    testing::FakeCursorAgent const agent(home / "bin",
        { .version = "2026.07.09", .turns = { { { ask("./deploy --dry-run"), ask("git push origin main") } } } });
    // The fixture's posture is "auto", so the deployment script runs without a question and only
    // the push reaches the user.
    EXPECT_THAT(commandsAskedAbout(newManagedCursorProvider(services)), ElementsAre("git push origin main"));
}

TEST_F(ToolProvidersTest, Cursor)
{
    testing::FakeCursorAgent const agent(home / "bin", { .version = "2026.07.09" });
    EXPECT_EQ(runTurn(newManagedCursorProvider(services)), testing::defaultCursorAnswer);
    EXPECT_THAT(json::encode(agent.received("session/new").at(0)), HasSubstr(R"("name":"zelvik")"));
    // Here the picture travels inside the prompt as data, where Codex gets a path.
    EXPECT_THAT(json::encode(agent.received("session/prompt").at(0)), HasSubstr(R"("data":"cGljdHVyZQ==")"));
}

// A small script stands in for the program, since the fake server runs inside the test. Its sixth
// argument must be the port to listen on. "exec" replaces the shell with node, so that stopping
// the started process stops the relay too. Data passes through as latin1, which maps each byte to
// one character and back, so nothing but the credentials changes.
TEST_F(ToolProvidersTest, OpenCode)
{
    testing::FakeOpencode const server;
    // The program passes on what it gets at the port that it is told to use. The password in its environment opens the
    // server.
    testing::addProgram(home / "bin/opencode",
        fmt::format(R"(case "$*" in
--version) echo 1.18.2 ;;
"auth list") echo "1 credentials" ;;
*) exec node -e '
const net = require("net")
net.createServer((client) => {{
    const server = net.connect(new URL("{0}").port, "127.0.0.1")
    client.on("error", () => server.destroy())
    server.on("error", () => client.destroy())
    const basic = (password) => Buffer.from("opencode:" + password).toString("base64")
    client.on("data", (data) => server.write(data.toString("latin1").replace(
        basic(process.env.OPENCODE_SERVER_PASSWORD), basic(new URL("{0}").password)), "latin1"))
    client.on("end", () => server.end())
    server.pipe(client)
}}).listen(process.argv[1], "127.0.0.1")' "$6" ;;
esac)",
            server.url()));
    EXPECT_EQ(runTurn(newManagedOpenCodeProvider(services)), "Hello");
    EXPECT_THAT(server.calls(), Contains(AllOf(StartsWith("POST /mcp"), HasSubstr(R"("zelvik-segment-")"))));
    EXPECT_THAT(server.calls(), Contains(HasSubstr("data:image/png;base64,cGljdHVyZQ==")));
}

TEST_F(ToolProvidersTest, AToolInsideWSLGetsPathsThatItCanRead)
{
    testing::addProgram(home / "bin/wsl.exe", "exit 0"); // every program is there
    launcher.setDevEnvOverride({ .Target = "wsl" });
    InstalledTool codex(services, "codex");
    // Only the text of the path is converted: the drive "C:" becomes "/mnt/c" and backslashes
    // become slashes. The picture need not exist.
    EXPECT_EQ(codex.pathFor(R"(C:\Users\me\a.png)"), "/mnt/c/Users/me/a.png");
}

TEST_F(ToolProvidersTest, WhatAToolLogsHoldsNoSecrets)
{
    // One line mixes the three kinds of things to hide: a key in an assignment, a bearer token and
    // a path in a home folder. The name of the key has to stay, so that the log is still of use.
    services.outputLog("codex-app-server")("OPENAI_API_KEY=sk-1 Authorization: Bearer abc in /home/me/project");
    auto const line = log.take().at(0);
    EXPECT_THAT(line, StartsWith("codex-app-server: OPENAI_API_KEY=[redacted]"));
    for (auto const* secret : { "sk-1", "abc", "/home" })
        EXPECT_THAT(line, Not(HasSubstr(secret)));
}

} // namespace
} // namespace zelvik::providers
