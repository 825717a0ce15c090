// The command line that starts a hardened container.
#pragma once

#include "containers/engine.h"

namespace zelvik::containers {

inline constexpr std::string_view socketMount = "/run/zelvik"; // where containers see RunOpts::SocketFolder

// The values of RunOpts::Env must be in the program's own environment.
std::vector<std::string> runArgs(EngineKind, std::string const& image, RunOpts const&);

std::string mountSpec(Mount const&); // the value of --mount

} // namespace zelvik::containers
