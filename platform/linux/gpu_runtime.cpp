#include "platform/gpu_runtime.h"

#include "base/text.h"
#include "platform/system.h"

namespace zelvik {
namespace {

constexpr std::string_view systemFolders
    = "/usr/lib/x86_64-linux-gnu:/usr/lib/aarch64-linux-gnu:/usr/lib64:/usr/lib:/usr/local/lib:/usr/lib/wsl/lib";

std::vector<Path> libraryPaths(std::string_view name)
{
    auto const folders = fmt::format("{}:{}", environment("LD_LIBRARY_PATH"), systemFolders);
    std::vector<Path> paths;
    for (auto const folder : text::split(folders, ':')) {
        if (folder.starts_with('/'))
            paths.push_back(Path(folder) / name);
    }
    return paths;
}

} // namespace

std::vector<Path> cudaRuntimePaths()
{
    return libraryPaths("libcuda.so.1");
}

std::vector<Path> vulkanRuntimePaths()
{
    return libraryPaths("libvulkan.so.1");
}

} // namespace zelvik
