// The folders that the shell passes to the bridge in environment variables.
#pragma once

#include "lib/bridge/bridge_config.h"

#include <string>
#include <vector>

namespace zelvik {

// The folders need not exist. A member is empty if its path can't be determined.
struct BridgeFolders {
    std::string llama_dir;
    std::string whisper_dir;
    std::string bundled_models_dir;
    std::string opencode_dir;
    std::string claude_helper_dir;
    std::string claude_cli_cache_dir;
    std::string tools_dir;
    std::string wsl_tools_dir;

    static BridgeFolders resolve(BridgePaths const&);

    // All eight, as "NAME=value".
    std::vector<std::string> environment() const;
};

} // namespace zelvik
