/*
 * Tests the program search and the choice of engine with fake servers in a temporary home, whose
 * bin folder is the whole PATH. Most tests pass in the hardware or make it irrelevant, so they
 * give the same result on any computer. Only the CUDA probe looks at the real machine, and its
 * test is skipped where the driver is installed. Several tests add servers step by step and keep
 * the earlier ones, so the order of their lines matters.
 */
#include "llmserver/engine.h"

#include "llmserver/system_probes.h"
#include "platform/gpu_runtime.h"
#include "testing/environment_variable.h"
#include "testing/recorded_log.h"
#include "testing/script.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>

namespace zelvik::llmserver {
namespace {

using ::testing::ElementsAre;
using testing::EnvironmentVariable;

// The resolver searches A and then B, both empty until a test calls addServer().
class EngineTest : public ::testing::Test {
protected:
    Path addServer(Path const& folder) const
    {
        testing::addProgram(home / folder / "llama-server", "");
        return home / folder / "llama-server";
    }

    // Must stay the first member, because the PATH and the resolver's folders are built from it.
    testing::TemporaryHome const home;
    EnvironmentVariable const path { "PATH", home / "bin" };
    BinaryResolver const resolver { "llama-server", { home / "A", home / "B" }, "install it" };
    testing::RecordedLog log;
};

TEST_F(EngineTest, AnUnknownNameMeansAuto)
{
    EXPECT_EQ(EngineFromString(" CUDA "), Engine::Cuda);
    EXPECT_EQ(toString(EngineFromString("metal")), "metal");
    // "Auto" matches by name and the other two fall through to the default, with the same result.
    for (auto const name : { "gpu", "", "Auto" })
        EXPECT_EQ(EngineFromString(name), Engine::Auto) << name;
}

TEST_F(EngineTest, TheProgramIsSearchedFolderByFolderAndThenOnThePath)
{
    // No server has been added yet, so the search runs through all places and fails.
    auto const error = resolver.Path(Engine::Cuda).error();
    EXPECT_TRUE(error.is(ErrBinaryNotFound));
    EXPECT_EQ(error.text(),
        fmt::format(
            "llama-server not found in [{0}/A {0}/B] (engine=cuda) or $PATH: engine binary not found; install it",
            home.path().string()));

    // Stays in place for the whole test, to show that a build for another engine is not picked for
    // Cuda.
    addServer("A/vulkan");
    // Each new program must win over all those added before it, so one pass proves the complete
    // order, from the PATH up to the subfolders of A.
    for (auto const folder : { "bin", "B", "B/cpu", "B/cuda", "A", "A/cpu" }) { // from the last choice to the first
        auto const program = addServer(folder);
        EXPECT_EQ(resolver.Path(Engine::Cuda).value(), program);
    }
    // This is a folder with the program's name in the very first place searched. It must be passed
    // over in favour of A/cpu.
    ASSERT_TRUE(makeFolder(home / "A/cuda/llama-server", Access::Private));
    EXPECT_EQ(resolver.Path(Engine::Cuda).value(), home / "A/cpu/llama-server");
}

TEST_F(EngineTest, TheFoldersComeFromTheEnvironmentAndTheProgramsLocation)
{
    auto const self = osExecutable().value().parent_path();
    EnvironmentVariable const llama("LLAMA_DIR", " /opt/llama ");
    // A blank value counts as unset, so only the folder beside the test program remains.
    EnvironmentVariable const whisper("WHISPER_DIR", "  ");
    EXPECT_THAT(binaryResolver().folders, ElementsAre("/opt/llama", self / "llama"));
    EXPECT_THAT(whisperResolver().folders, ElementsAre(self / "whisper"));
}

TEST_F(EngineTest, AutoChoosesTheBestEngineThatHasHardwareAndABuild)
{
    GpuRuntimes const both { .hasCUDA = true, .hasVulkan = true };
    // Neither of these two servers counts: one lies outside any engine's subfolder, and metal is
    // not among the engines chosen automatically.
    addServer("A");
    addServer("A/metal");
    EXPECT_EQ(autoEngine(resolver, both, log), Engine::Cpu);
    // On the PATH it counts as a CPU build. The engine is the same as before, and only the log
    // line shows the difference.
    addServer("bin");
    EXPECT_EQ(autoEngine(resolver, both, log), Engine::Cpu);
    addServer("B/vulkan");
    EXPECT_EQ(autoEngine(resolver, both, log), Engine::Vulkan);
    addServer("B/cuda");
    EXPECT_EQ(autoEngine(resolver, both, log), Engine::Cuda);
    // Without a GPU runtime the builds for cuda and vulkan no longer matter.
    EXPECT_EQ(autoEngine(resolver, {}, log), Engine::Cpu);
    EXPECT_THAT(log.take(),
        ElementsAre("[local-llm] no available engines; defaulting to cpu",
            "[local-llm] probed engine cuda has no bundled binary; falling back to cpu",
            "[local-llm] probed engine cuda has no bundled binary; falling back to vulkan",
            "[local-llm] auto-detected engine: cuda", "[local-llm] auto-detected engine: cpu"));
    EXPECT_THAT(AvailableEngines(resolver, both), ElementsAre(Engine::Cpu, Engine::Cuda, Engine::Vulkan));
}

TEST_F(EngineTest, AConfiguredEngineNeedsNoBuild)
{
    EXPECT_EQ(resolvedEngine(Context::background(), "metal", log, resolver), Engine::Metal);
    // This probes the real machine, but no build exists, so the answer is Cpu whatever the
    // hardware.
    EXPECT_EQ(resolvedEngine(Context::background(), "", log, resolver), Engine::Cpu);
}

TEST_F(EngineTest, CudaIsFoundByItsLibraryOrByNvidiaSmi)
{
    // An installed library would make the probe succeed before the test has set up anything.
    if (std::ranges::any_of(cudaRuntimePaths(), [](auto& library) { return std::filesystem::exists(library); }))
        GTEST_SKIP() << "this computer has the CUDA driver";
    auto const hasCUDA = [] { return probeGpuRuntimes(Context::background()).hasCUDA; };
    EXPECT_FALSE(hasCUDA());
    // The fake program exits with the status that each step puts into the environment, so the same
    // file can play a working and a failing driver.
    testing::addProgram(home / "bin/nvidia-smi", "exit $SMI_STATUS");
    for (auto const& [status, expected] : { std::pair("0", true), std::pair("9", false) }) {
        EnvironmentVariable const smiStatus("SMI_STATUS", status);
        EXPECT_EQ(hasCUDA(), expected);
    }
    // nvidia-smi keeps failing from here on, so only the library can make the last probe succeed.
    // An empty file is enough, as the probe tests only that it exists.
    EnvironmentVariable const smiStatus("SMI_STATUS", "9");
    EnvironmentVariable const libraries("LD_LIBRARY_PATH", home.path());
    ASSERT_TRUE(createFile(home / "libcuda.so.1", "", Access::Private));
    EXPECT_TRUE(hasCUDA());
}

} // namespace
} // namespace zelvik::llmserver
