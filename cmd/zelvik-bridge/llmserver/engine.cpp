/*
 * Turns the engine setting and the state of the machine into an engine, and an engine into the
 * path of a server program. For an automatic choice, the hardware probe is matched against the
 * builds that the resolver finds on disk. HasEngine() is strict and wants a build for exactly that
 * engine, while Path() is lenient and falls back to a CPU or unsorted build. Each call looks at
 * the disk and the environment again.
 */
#include "llmserver/engine.h"

#include "base/log.h"
#include "base/text.h"
#include "llmserver/system_probes.h"
#include "platform/child_process.h"
#include "platform/gpu_runtime.h"

#include <algorithm>

namespace zelvik::llmserver {
namespace {

// toString() uses the enum value as an index here, and EngineFromString() turns a position back
// into an enum value, so both lists must change together.
constexpr std::string_view engineNames[] = { "auto", "cpu", "cuda", "metal", "vulkan" }; // in the order of Engine

// Follows links. The error code overload makes a path that cannot be examined a plain answer
// instead of an exception.
bool isFile(Path const& path)
{
    std::error_code ignored;
    auto const status = std::filesystem::status(path, ignored);
    return std::filesystem::exists(status) && !std::filesystem::is_directory(status);
}

// The configured folder comes first, so it overrides the one beside the program. A blank variable
// is skipped, since an empty path would search the working directory.
std::vector<Path> engineFolders(char const* variable, std::string_view folderName)
{
    std::vector<Path> folders;
    if (auto const configured = environment(variable); !text::isBlank(configured))
        folders.emplace_back(text::trim(configured));
    if (auto const self = osExecutable())
        folders.push_back(self->parent_path() / folderName);
    return folders;
}

// With folders A and B, Cuda tries A/cuda, A/cpu and A, and only then B/cuda; a CPU build in A
// therefore wins over a CUDA build in B. Auto has no subfolder and is looked up as cpu.
std::optional<Path> resolveEngineBinary(std::vector<Path> const& folders, std::string const& program, Engine engine)
{
    auto const file = program + std::string(programSuffix);
    auto const subfolder = toString(engine == Engine::Auto ? Engine::Cpu : engine);
    for (auto const& folder : folders) {
        for (auto const& candidate : { folder / subfolder / file, folder / "cpu" / file, folder / file }) {
            if (isFile(candidate))
                return candidate;
        }
    }
    if (auto const found = findProgram(program))
        return *found;
    return std::nullopt;
}

// False both when the program cannot be run and when it exits with a failure.
bool succeeds(Context const& context, std::string program, std::vector<std::string> arguments = {})
{
    auto const output = run(context, { .program = std::move(program), .arguments = std::move(arguments) }, 0);
    return output && output->exit.succeeded();
}

bool hasCUDA(Context const& context)
{
    return std::ranges::any_of(cudaRuntimePaths(), isFile) || succeeds(context, "nvidia-smi");
}

// Stops at the first success, so no process is started when a library is found. A vulkaninfo that
// rejects one option may still accept the next form.
bool hasVulkan(Context const& context)
{
    return std::ranges::any_of(vulkanRuntimePaths(), isFile) || succeeds(context, "vulkaninfo", { "--summary" })
        || succeeds(context, "vulkaninfo", { "--version" }) || succeeds(context, "vulkaninfo");
}

} // namespace

std::string_view toString(Engine engine)
{
    return engineNames[std::to_underlying(engine)];
}

Engine EngineFromString(std::string_view name)
{
    // " CUDA " becomes "cuda", found at position 2, which is Engine::Cuda.
    auto const found = std::ranges::find(engineNames, text::toLower(text::trim(name)));
    return found == std::end(engineNames) ? Engine::Auto : static_cast<Engine>(found - engineNames);
}

Result<Path> BinaryResolver::Path(Engine engine) const
{
    if (auto const found = resolveEngineBinary(folders, program, engine))
        return *found;
    // The text names every folder searched, and the attached ErrBinaryNotFound lets callers
    // recognise the failure without reading it.
    return fail(Error(
        fmt::format("{} not found in [{}] (engine={}) or $PATH: {}; {}", program,
            text::join({ folders.begin(), folders.end() }, " "), toString(engine), ErrBinaryNotFound.message(), advice),
        ErrBinaryNotFound));
}

bool BinaryResolver::HasEngine(Engine engine) const
{
    // Inside this class, plain Path means the member function, hence the qualified name.
    auto const file = zelvik::Path(toString(engine)) / (program + std::string(programSuffix));
    if (engine != Engine::Auto && std::ranges::any_of(folders, [&](auto& folder) { return isFile(folder / file); }))
        return true;
    return engine == Engine::Cpu && findProgram(program);
}

BinaryResolver binaryResolver()
{
    return { "llama-server", engineFolders("LLAMA_DIR", "llama"), "run 'make llama-bundle' + 'make llama-stage'" };
}

BinaryResolver whisperResolver()
{
    return { "whisper-server", engineFolders("WHISPER_DIR", "whisper"),
        "set WHISPER_DIR to the staged whisper engines directory" };
}

GpuRuntimes probeGpuRuntimes(Context const& context)
{
    return { .hasCUDA = hasCUDA(context), .hasVulkan = hasVulkan(context) };
}

// CUDA is preferred when both runtimes exist. Metal is not probed, so it is used only when the
// setting names it.
Engine ProbedEngine(GpuRuntimes gpu)
{
    if (gpu.hasCUDA)
        return Engine::Cuda;
    return gpu.hasVulkan ? Engine::Vulkan : Engine::Cpu;
}

// The CPU needs no runtime and is a candidate on all machines. autoEngine() relies on the order,
// with the fallback it should prefer at the end.
std::vector<Engine> AvailableEngines(BinaryResolver const& resolver, GpuRuntimes gpu)
{
    std::vector engines { Engine::Cpu };
    if (gpu.hasCUDA)
        engines.push_back(Engine::Cuda);
    if (gpu.hasVulkan)
        engines.push_back(Engine::Vulkan);
    std::erase_if(engines, [&](Engine engine) { return !resolver.HasEngine(engine); });
    return engines;
}

Engine autoEngine(BinaryResolver const& resolver, GpuRuntimes gpu, Log& log)
{
    auto const probed = ProbedEngine(gpu);
    auto const available = AvailableEngines(resolver, gpu);
    if (std::ranges::count(available, probed)) {
        log("[local-llm] auto-detected engine: {}", toString(probed));
        return probed;
    }
    if (available.empty()) {
        log("[local-llm] no available engines; defaulting to cpu");
        // Path() may still succeed, because it also accepts a program lying directly in a folder,
        // which HasEngine() does not count.
        return Engine::Cpu;
    }
    log("[local-llm] probed engine {} has no bundled binary; falling back to {}", toString(probed),
        toString(available.back()));
    // With both runtimes but builds only for cpu and vulkan, cuda is probed, the list is { cpu,
    // vulkan }, and vulkan is chosen.
    return available.back();
}

Engine resolvedEngine(Context const& context, std::string_view setting, Log& log, BinaryResolver const& resolver)
{
    auto const configured = EngineFromString(setting);
    // A named engine skips the probes, which may start processes, and is not checked for a build.
    return configured == Engine::Auto ? autoEngine(resolver, probeGpuRuntimes(context), log) : configured;
}

} // namespace zelvik::llmserver
