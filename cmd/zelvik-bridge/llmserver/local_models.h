// What the wiki search needs of the models that are installed on this computer.
#pragma once

#include "base/context.h"
#include "llmserver/endpoint.h"
#include "llmserver/installed_models.h"

#include <string>
#include <string_view>
#include <vector>

namespace zelvik::llmserver {

class LocalModels {
public:
    virtual ~LocalModels() = default;

    virtual Result<std::vector<Installed>> ListInstalled() = 0; // in the order of their ids
    virtual Result<Installed> findInstalledModel(std::string_view id) = 0;

    // The server of this model in that mode ("embedding"), which is started when none runs.
    virtual Result<Endpoint> ensureRunning(Context const&, Installed const& model, std::string_view mode) = 0;
    // The model's servers have just been used: they aren't idle.
    virtual void Touch(std::string_view id) = 0;
    // Stops what runs in the mode "embedding"; starts nothing to do so.
    virtual void StopEmbedding() = 0;
};

} // namespace zelvik::llmserver
