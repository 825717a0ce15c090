// An engine is a build of the model servers for one kind of hardware. This file chooses the engine and finds its
// program. Nothing is cached, and everything is thread-safe.
#pragma once

#include "base/context.h"
#include "platform/files.h"

#include <string>
#include <vector>

namespace zelvik {
class Log;
}

namespace zelvik::llmserver {

enum class Engine { Auto, Cpu, Cuda, Metal, Vulkan };

inline constexpr Engine speechEngine = Engine::Cpu; // whisper-server ignores the engine setting

std::string_view toString(Engine);         // "auto", "cpu", "cuda", "metal", "vulkan"
Engine EngineFromString(std::string_view); // ignores case and surrounding space; anything unknown is Auto

// ---- Server programs

inline constexpr ErrorKind ErrBinaryNotFound { "engine binary not found" };

struct BinaryResolver {
    std::string program;               // without a file name extension
    std::vector<zelvik::Path> folders; // in search order; each has one subfolder per engine
    std::string advice;                // appended to the error when the program is missing

    // Folder by folder: the engine's subfolder, "cpu", the folder itself. Then PATH. Fails with ErrBinaryNotFound.
    Result<zelvik::Path> Path(Engine) const;

    // Whether there is a build for exactly this engine. A program on PATH counts as a CPU build.
    bool HasEngine(Engine) const;
};

BinaryResolver binaryResolver();  // llama-server: in LLAMA_DIR, then in "llama" next to this program
BinaryResolver whisperResolver(); // whisper-server: in WHISPER_DIR, then in "whisper" next to this program

// ---- Hardware

struct GpuRuntimes {
    bool hasCUDA = false;
    bool hasVulkan = false;
};

// Looks for the drivers' libraries, and runs nvidia-smi or vulkaninfo where they are missing.
GpuRuntimes probeGpuRuntimes(Context const&);

Engine ProbedEngine(GpuRuntimes); // the best one for the hardware, whether or not there is a build for it

// The engines that have both hardware and a build, in the order cpu, cuda, vulkan.
std::vector<Engine> AvailableEngines(BinaryResolver const&, GpuRuntimes);

// The best available engine; Cpu when there is none. Logs the choice.
Engine autoEngine(BinaryResolver const&, GpuRuntimes, Log&);

// The engine to start models with: the one that the setting `local_model_engine` names, or else autoEngine().
Engine resolvedEngine(Context const&, std::string_view setting, Log&, BinaryResolver const& = binaryResolver());

} // namespace zelvik::llmserver
