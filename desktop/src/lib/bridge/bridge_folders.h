// The folders that the shell hands to its bridge, in the variables of the same names.
#pragma once

#include "lib/bridge/bridge_config.h"

#include <string>
#include <vector>

namespace zelvik {

// Whether a folder exists is the bridge's business. A text is empty when its folder can't be told.
struct BridgeFolders {
    std::string llama_dir;
    std::string whisper_dir;
    std::string bundled_models_dir;
    std::string opencode_dir;
    std::string claude_helper_dir;
    std::string claude_cli_cache_dir;
    std::string tools_dir;
    std::string wsl_tools_dir;

    static BridgeFolders resolve(BridgePlaces const&);

    // All eight, as "NAME=value".
    std::vector<std::string> environment() const;
};

} // namespace zelvik
