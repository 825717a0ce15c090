// The model that an OpenCode run uses, as OpenCode's settings need it.
#pragma once

#include "base/log.h"
#include "llmserver/local_models.h"
#include "runs/run.h"

namespace zelvik::opencode {

struct opencodeBackend {
    std::string providerID; // both empty for the model of the user's own OpenCode settings
    std::string modelID;
    std::string modelSlug;             // "<provider>/<model>"
    std::string baseURL;               // empty for the provider's own address
    std::vector<std::string> serveEnv; // the key, for the server's environment; never log it
    std::string reasoningEffort;       // empty for the model's default
    bool configured = false;           // the user's own OpenCode settings name the provider
    std::shared_ptr<void> localServer; // keeps the local model's server running

    // For what OpenCode or the provider has written: some repeat the key in an error.
    std::string withoutKey(std::string text) const;
};

// Starts the server of a local model. The default effort is that of a run which names none.
Result<opencodeBackend> resolveOpencodeBackend(Context const&, runs::codeAgentRun const&, ConfigStore const&,
    llmserver::LocalModels&, std::string_view defaultReasoningEffort);

// Starts the server of an installed chat model; without an id, of the preferred one. The address ends with "/v1".
Result<llmserver::Endpoint> ensureLocalLlamaBaseURL(
    Context const&, ConfigStore const&, llmserver::LocalModels&, std::string_view modelID);

// Logs whether OpenRouter can be reached with the key, to explain a run that fails later.
void probeOpenRouter(Context const&, std::string const& url, std::string_view apiKey, Log&);

} // namespace zelvik::opencode
