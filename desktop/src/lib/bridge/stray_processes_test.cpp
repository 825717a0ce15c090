/*
 * Checks which processes the two cleanup functions kill and which they spare. Copies of sh under
 * the names of bridges and model servers stand in for the real programs, since processes are
 * recognised by executable path, arguments, environment and ancestors. Each test starts the
 * processes to be killed next to similar ones that differ in one respect, runs the cleanup and
 * looks at who is left.
 */
#include "lib/bridge/stray_processes.h"

#include "platform/child_process.h"
#include "platform/system.h"
#include "testing/temporary_home.h"

#include <algorithm>
#include <future>
#include <gtest/gtest.h>

namespace zelvik {
namespace {

class StrayProcesses : public ::testing::Test {
protected:
    // Starts a copy of sh under another name, and waits until the script prints a line.
    std::unique_ptr<ChildProcess> start(Path const& program, std::string script, std::vector<std::string> arguments,
        std::vector<std::string> environment = {}) const
    {
        // Receives the error when an earlier call has already copied the program, which is fine:
        // several processes may share one path.
        std::error_code exists;
        std::filesystem::create_directories(program.parent_path());
        std::filesystem::copy_file("/bin/sh", program, exists);
        // After "-c" and the script, sh takes the next argument as $0 and the rest as $1 onwards.
        // So a script can start a model server as "$0", and the caller's arguments are visible in
        // the process list.
        arguments.insert(arguments.begin(), { "-c", std::move(script), home_ / "engines/llama-server" });
        std::promise<void> started;
        // A promise can be set only once, so the script must print exactly one line.
        auto child = ChildProcess::start(
            { .program = program, .arguments = std::move(arguments), .environment = std::move(environment) },
            { .onOutputLine = [&](auto) { started.set_value(); } });
        started.get_future().wait();
        return *std::move(child);
    }

    static bool exits(ChildProcess& child)
    {
        return child.wait(Context::background().withTimeout(std::chrono::seconds(60))).has_value();
    }

    testing::TemporaryHome home_;
    Path const bridge_ = home_ / "program/zelvik-bridge";
    BridgeFolders const folders_ = BridgeFolders::resolve({ home_ / "program", home_ / "data", home_ / "config.json" });
    std::string const bridge_variable_ = "LLAMA_DIR=" + folders_.llama_dir;
    std::string const wait_script_ = "sh -c 'echo; exec sleep 1000' & wait"; // prints only after the fork has exec'd
};

TEST_F(StrayProcesses, AreDaemonsOfThisInstallationAndHome)
{
    std::vector<std::string> const daemon { "--mode", "daemon", "--port", "0" };
    auto const stray = start(bridge_, wait_script_, daemon);
    auto const stdio_bridge = start(bridge_, wait_script_, { "--mode", "stdio" });
    auto const other_installation = start(home_ / "other/zelvik-bridge", wait_script_, daemon);
    auto const other_home = start(bridge_, wait_script_, daemon, { "HOME=/home/somebody" });
    kill_stray_bridges(bridge_);
    EXPECT_TRUE(exits(*stray));
    for (auto const* survivor : { &stdio_bridge, &other_installation, &other_home })
        EXPECT_NE((*survivor)->id(), 0);
}

TEST_F(StrayProcesses, AreModelServersWithoutABridge)
{
    // The first is recognised by its folder, the second by the inherited LLAMA_DIR. The third has
    // neither, and the fourth has the variable but not the name of a model server.
    auto const installed = start(home_ / "program/llama/llama-server", wait_script_, {});
    auto const from_elsewhere = start(home_ / "engines/whisper-server", wait_script_, {}, { bridge_variable_ });
    auto const started_by_user = start(home_ / "engines/llama-server", wait_script_, {});
    auto const other_program = start(home_ / "engines/editor", wait_script_, {}, { bridge_variable_ });
    // Runs engines/llama-server, which the start of started_by_user has put there, as a child of
    // the bridge.
    auto const bridge_with_server = start(bridge_, R"("$0" -c "$1" & wait)", { wait_script_ }, { bridge_variable_ });
    // Adds a shell between the bridge and the server, so looking at the server's direct parent
    // would not be enough.
    auto const bridge_with_launcher
        = start(bridge_, R"(sh -c '"$0" -c "$1" & wait' "$0" "$1" & wait)", { wait_script_ }, { bridge_variable_ });
    kill_stray_model_servers(bridge_, folders_);
    EXPECT_TRUE(exits(*installed));
    EXPECT_TRUE(exits(*from_elsewhere));
    EXPECT_NE(started_by_user->id(), 0);
    EXPECT_NE(other_program->id(), 0);
    // The user's own server and the two below bridges.
    EXPECT_EQ(std::ranges::count(ownProcesses(), home_ / "engines/llama-server", &ProcessInfo::program), 3);
}

} // namespace
} // namespace zelvik
