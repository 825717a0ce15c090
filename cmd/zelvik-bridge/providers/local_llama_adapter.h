// The provider instance "local-desktop": the models that are installed on this computer.
#pragma once

#include "base/tasks.h"
#include "core/config_file.h"
#include "lib/airuntimeprotocol/adapter.h"

namespace zelvik::llmserver {
class LocalModels;
}

namespace zelvik::providers {

// A turn is one streamed completion. Of its request only the model, the instructions, the input and a JSON schema
// reach the model.
Result<std::shared_ptr<airuntimeprotocol::Adapter>> newLocalLlamaAdapter(
    ConfigStore const&, llmserver::LocalModels&, std::string runnerID, Tasks&, Clock const&);

} // namespace zelvik::providers
