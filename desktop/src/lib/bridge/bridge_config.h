// The bridge's file locations and its config.json. Only the bridge writes that file, so the shell never caches it.
#pragma once

#include "base/json.h"
#include "platform/files.h"

#include <cstdint>
#include <optional>

namespace zelvik {

// Whether this is an MSIX install, which the system updates and the shell must not.
bool is_msix_install();

Result<Path> bridge_config_path();

// The locations of the bridge's files. Tests supply their own.
struct BridgePaths {
    Result<Path> program_folder; // the shell's folder, which also holds the bridge and the resources
    Result<Path> local_data_folder;
    Result<Path> config;

    static BridgePaths for_current_process();

    Result<Path> bridge_program() const;
};

Result<json::Value> read_bridge_config(Result<Path> const& path = bridge_config_path());

// The port in config.json; nullopt if it is missing, 0 or invalid.
std::optional<std::uint16_t> configured_bridge_port(json::Value const& config);

} // namespace zelvik
