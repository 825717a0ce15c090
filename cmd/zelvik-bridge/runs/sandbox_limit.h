// How many runs may work in the container sandbox at the same time.
#pragma once

#include "core/config_file.h"
#include "runs/registry.h"

namespace zelvik::runs {

inline constexpr char sandboxTransport[] = "local-sandbox"; // RunRecord::Transport of a run in the sandbox

std::size_t activeSandboxRuns(codeAgentRegistry const&);
std::size_t sandboxLimit(Config const&);

// Fails when a new run would exceed the limit. The error has Cause::HttpStatus and the status of the response, 429, as
// its code.
Result<> checkSandboxLimit(Config const&, codeAgentRegistry const&);

} // namespace zelvik::runs
