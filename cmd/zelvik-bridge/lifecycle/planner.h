// Which planner answers the interview and judges a build.
#pragma once

#include "core/config_file.h"
#include "llmserver/local_models.h"

namespace zelvik::lifecycle {

// "cloud", "codex", "claude", "opencode" or "local", which every other name means too.
std::string normalizePlanner(std::string_view);

// The planner that really runs: without a local model, the cloud's model replaces "local" if the user is signed in.
std::string effectivePlanner(ConfigStore const&, llmserver::LocalModels const&, std::string_view requested);

} // namespace zelvik::lifecycle
