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
        std::error_code exists;
        std::filesystem::create_directories(program.parent_path());
        std::filesystem::copy_file("/bin/sh", program, exists);
        arguments.insert(arguments.begin(), { "-c", std::move(script), home_ / "engines/llama-server" });
        std::promise<void> runs;
        auto child = ChildProcess::start(
            { .program = program, .arguments = std::move(arguments), .environment = std::move(environment) },
            { .onOutputLine = [&](auto) { runs.set_value(); } });
        runs.get_future().wait();
        return *std::move(child);
    }

    static bool ends(ChildProcess& child)
    {
        return child.wait(Context::background().withTimeout(std::chrono::seconds(10))).has_value();
    }

    testing::TemporaryHome home_;
    Path const bridge_ = home_ / "program/zelvik-bridge";
    BridgeFolders const folders_ = BridgeFolders::resolve({ home_ / "program", home_ / "data", home_ / "config.json" });
    std::string const marked_ = "LLAMA_DIR=" + folders_.llama_dir;
    std::string const waits_ = "sh -c 'echo; exec sleep 1000' & wait"; // speaks when it has no twin any more
};

TEST_F(StrayProcesses, AreDaemonsOfThisInstallationAndHome)
{
    std::vector<std::string> const daemon { "--mode", "daemon", "--port", "0" };
    auto const stray = start(bridge_, waits_, daemon);
    auto const of_a_tool = start(bridge_, waits_, { "--mode", "stdio" });
    auto const of_another_installation = start(home_ / "other/zelvik-bridge", waits_, daemon);
    auto const of_another_home = start(bridge_, waits_, daemon, { "HOME=/home/somebody" });
    end_stray_bridges(bridge_);
    EXPECT_TRUE(ends(*stray));
    for (auto const* spared : { &of_a_tool, &of_another_installation, &of_another_home })
        EXPECT_NE((*spared)->id(), 0);
}

TEST_F(StrayProcesses, AreModelServersWithoutABridge)
{
    auto const installed = start(home_ / "program/llama/llama-server", waits_, {});
    auto const from_elsewhere = start(home_ / "engines/whisper-server", waits_, {}, { marked_ });
    auto const of_the_user = start(home_ / "engines/llama-server", waits_, {});
    auto const other_program = start(home_ / "engines/editor", waits_, {}, { marked_ });
    auto const of_a_bridge = start(bridge_, R"("$0" -c "$1" & wait)", { waits_ }, { marked_ });
    auto const through_a_launcher
        = start(bridge_, R"(sh -c '"$0" -c "$1" & wait' "$0" "$1" & wait)", { waits_ }, { marked_ });
    end_stray_model_servers(bridge_, folders_);
    EXPECT_TRUE(ends(*installed));
    EXPECT_TRUE(ends(*from_elsewhere));
    EXPECT_NE(of_the_user->id(), 0);
    EXPECT_NE(other_program->id(), 0);
    EXPECT_EQ(std::ranges::count(ownProcesses(), home_ / "engines/llama-server", &ProcessInfo::program), 3);
}

} // namespace
} // namespace zelvik
