// Which model a run of the OpenCode engine uses, and with which key.
#pragma once

#include "base/log.h"
#include "launch/open_router.h"
#include "lib/sealedbox/sealedbox.h"
#include "runs/run.h"

namespace zelvik::opencode {

// Trimmed and in lower case; "disable" and "disabled" become "off".
std::string normalizeReasoningEffort(std::string_view);

// How errors name a sealed key.
struct SealedKeyErrors {
    std::string_view incomplete = "the selected opencode backend requires a sealed credential";
    std::string_view noDeviceKey = "this agent cannot open the selected opencode credential";
    std::string_view notOpened = "could not open the selected opencode credential";
    std::string_view empty = "the selected opencode credential is empty";
    std::string_view logged = "opencode: could not unseal the OpenRouter key";
};

// Opens a key that is sealed to this device. Errors are safe to show and never hold the key.
Result<launch::openRouterOverride> unsealOpenRouter(
    runs::SealedBackend const&, Keypair const* sealKey, Log&, SealedKeyErrors const& = {});

// Sets the run's engine provider and model, and opens the key of its backend. A tool other than OpenCode has a backend
// only if the request names one.
Result<launch::openRouterOverride> applyEngineBackend(
    runs::RunRecord&, runs::RunParameters&, std::string_view provider, Keypair const* sealKey, Log&);

} // namespace zelvik::opencode
