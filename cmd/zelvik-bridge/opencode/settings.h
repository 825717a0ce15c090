// The settings that an OpenCode server gets for a run.
#pragma once

#include "base/json.h"
#include "opencode/model_backend.h"

namespace zelvik::opencode {

// For OPENCODE_CONFIG_CONTENT: makes OpenCode ask before it runs a command, also where the project's own settings allow
// it. These settings go before those of every file.
json::Object opencodeSafetyConfig(std::string_view posture);

// Names the run's model and provider. It refers to the key by the name of its variable.
json::Object opencodeRunConfig(opencodeBackend const&, std::string_view posture);

// The provider as OpenCode's settings describe it, under its name.
json::Object opencodeProviderBlock(opencodeBackend const&);

// Writes the run's settings to opencode.json and keeps the file out of git. Returns false, and writes nothing, in the
// user's own checkout and where the project has an opencode.json of its own: give them to the server by
// withRunConfig() instead.
Result<bool> writeOpencodeRunConfig(
    Context const&, Path const& folder, bool isUsersCheckout, json::Object const& runConfig);

// The safety settings with the run's added. The project's own settings can't replace the run's provider.
json::Object withRunConfig(json::Object safetyConfig, json::Object runConfig);

} // namespace zelvik::opencode
