#include "llmserver/system_probes.h"

#include "platform/system.h"

namespace zelvik::llmserver {

std::uint64_t freeDiskBytesAt(Path folder)
{
    for (std::error_code ignored; !std::filesystem::exists(folder, ignored); folder = folder.parent_path()) {
        if (folder.empty() || folder == folder.parent_path())
            return 0;
    }
    return freeDiskBytes(folder).value_or(0);
}

Result<std::uint64_t> systemTotalMemoryBytes()
{
    return totalMemoryBytes();
}

} // namespace zelvik::llmserver
