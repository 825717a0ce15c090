// The provider instance "cloud-desktop": a model that runs in the cloud service and answers in one piece.
#pragma once

#include "base/tasks.h"
#include "core/config_file.h"
#include "lib/airuntimeprotocol/adapter.h"

namespace zelvik::providers {

// A request with a LifecycleExecution runs as a task-scoped lifecycle completion, any other through cloudComplete().
// The health follows the sign-in.
Result<std::shared_ptr<airuntimeprotocol::Adapter>> newCloudCompletionAdapter(
    ConfigStore const&, std::string runnerID, Tasks&, Clock&);

// Whether there is a cloud address and an access token.
bool cloudAuthReady(Config const&);

// One completion by the cloud's general model, as the signed-in user.
Result<std::string> cloudComplete(Context const&, Config const&, std::string_view system, std::string_view user);

} // namespace zelvik::providers
