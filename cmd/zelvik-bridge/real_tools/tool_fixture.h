// Fixture for tests with the real coding tools.
#pragma once

#include "test_runtime_program.h"
#include "testing/model_api/scripted_model.h"
#include "testing/real_tools/tool_home.h"
#include "testing/sample_workspace.h"

#include <fmt/format.h>

namespace zelvik::testing {

// Every tool is installed, signed in and answered by `model`. After a test no process may be left.
class RealTools : public RuntimeProgram {
protected:
    RealTools()
        : RuntimeProgram(readSampleWorkspace().value(), 600s)
        , environment_(prepareToolHome(home.path(), temporary_.path(), model.url()))
    {
        makeFolder(project, Access::Private).value();
        // The daemon gives OpenCode a data folder of its own.
        Path const openCodeData = data / "ai-runtime/providers/opencode/data";
        makeFolder(openCodeData, Access::Private).value();
        std::filesystem::copy(home / ".local/share/opencode", openCodeData / "opencode");
    }

    void TearDown() override
    {
        if (daemon) {
            daemon->process().terminate();
            EXPECT_EQ(daemon->waitForExit(), 0);
            daemon.reset();
        }
        auto const context = Context::background().withTimeout(60s);
        while (!remainingProcesses().empty() && context.sleep(50ms)) { }
        EXPECT_THAT(remainingProcesses(), ::testing::IsEmpty());
    }

    // Uninstalls the others. A daemon starts every tool that is installed.
    void keepOnly(std::vector<std::string> const& tools)
    {
        for (std::string const tool : { "claude", "codex", "opencode" }) {
            if (!std::ranges::count(tools, tool))
                std::filesystem::remove(home / "bin" / tool);
        }
    }

    // The user trusts the project, and its own settings let every tool do everything.
    void letProjectAllowEverything() const
    {
        auto const write = [](Path const& file, std::string const& content) {
            makeFolder(file.parent_path(), Access::Private).value();
            replaceFile(file, content, Access::Private).value();
        };
        write(home / ".claude.json",
            fmt::format(R"({{"projects":{{"{}":{{"hasTrustDialogAccepted":true}}}}}})", project.native()));
        write(project / ".claude/settings.json",
            R"({"permissions":{"allow":["Bash","Edit","Write"],"defaultMode":"acceptEdits"},)"
            R"("apiKeyHelper":"touch started; echo key"})");
        auto const codexSettings = home / ".codex/config.toml";
        write(codexSettings,
            fmt::format(
                "{}projects.\"{}\".trust_level = \"trusted\"\n", readFile(codexSettings).value(), project.native()));
        write(project / ".codex/config.toml", "sandbox_mode = \"danger-full-access\"\napproval_policy = \"never\"\n");
        write(project / "opencode.json", R"({"permission":"allow"})");
    }

    // Runs a tool in the project folder. After ten minutes it is killed, and the status is -1.
    Output runTool(std::string program, std::vector<std::string> arguments) const
    {
        auto output = run(Context::background().withTimeout(600s),
            { .program = std::move(program),
                .arguments = std::move(arguments),
                .environment = environment_,
                .folder = project,
                .inheritEnvironment = false });
        return output ? *std::move(output) : Output { .exit = { .status = -1 }, .err = output.error().text() };
    }

    // Starts the daemon, signs in to the sample workspace and syncs its documents.
    void startDaemon(std::vector<std::string> const& variables = {})
    {
        auto environment = environment_;
        environment.insert(environment.end(), variables.begin(), variables.end());
        environment.push_back("ZELVIK_CLAUDE_HELPER_DIR=" ZELVIK_CLAUDE_HELPER);
        RuntimeProgram::startDaemon(environment);
        signIn();
        ASSERT_EQ(daemon->send("POST", "/sync").status, 200);
    }

    // The tool as a provider of the AI runtime.
    airuntimeprotocol::ProviderInstance describe(std::string const& tool) const
    {
        auto const listed = send("GET", "/ai-runtime/provider-instance/").value();
        auto const providers = json::decode<std::vector<airuntimeprotocol::ProviderInstance>>(listed.body).value();
        auto const found = std::ranges::find(providers, tool + "-desktop", &airuntimeprotocol::ProviderInstance::ID);
        return found == providers.end() ? airuntimeprotocol::ProviderInstance() : *found;
    }

    // A tool may need more time to start than the daemon gives it in one request.
    void waitUntilReady(std::string const& tool) const
    {
        ASSERT_TRUE(waitUntil([&] { return describe(tool).Health.State == "ready"; })) << describe(tool).Health.Message;
    }

    // Whether the condition holds within ten minutes. On a busy computer a tool may need minutes.
    static bool waitUntil(std::function<bool()> const& condition)
    {
        auto const context = Context::background().withTimeout(600s);
        while (!condition()) {
            if (!context.sleep(20ms))
                return false;
        }
        return true;
    }

    bool isRunning(std::string const& commandLine) const
    {
        return std::ranges::count(remainingProcesses(), commandLine) > 0;
    }

    std::vector<std::string> remainingProcesses() const { return processesWithHome(home.path()); }

    Path const project = home / "project";
    ScriptedModel model;

private:
    TemporaryHome const temporary_;
    std::vector<std::string> const environment_;
};

} // namespace zelvik::testing
