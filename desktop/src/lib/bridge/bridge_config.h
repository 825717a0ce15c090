// What the shell knows about its bridge without asking it: where its files lie, and what config.json says. The bridge
// alone writes that file, so the shell reads it afresh each time.
#pragma once

#include "base/json.h"
#include "platform/files.h"

#include <cstdint>
#include <optional>

namespace zelvik {

// Whether the system updates this installation: the shell then leaves itself alone.
bool is_msix_install();

Result<Path> bridge_config_path();

// Where the shell finds its bridge and what belongs to it. Tests make their own.
struct BridgePlaces {
    Result<Path> program_folder; // of the shell; the bridge and the installed resources lie in it
    Result<Path> local_data_folder;
    Result<Path> config;

    static BridgePlaces of_this_program();

    Result<Path> bridge_program() const;
};

Result<json::Value> read_bridge_config(Result<Path> const& path = bridge_config_path());

// The port in config.json. 0 and what is no port count as not written.
std::optional<std::uint16_t> written_bridge_port(json::Value const& config);

} // namespace zelvik
