#include "runs/execution_selection.h"

namespace zelvik::runs {

std::string legacyEngineProvider(bridgeprotocol::ExecutionTarget const& target)
{
    auto const backend = text::trim(target.BackendID);
    if (text::isOneOf(backend, { "local", "openrouter", "opencode-go" }))
        return std::string(backend);
    return backend == "ambient" && target.AdapterID == "opencode" ? "subscription" : "";
}

std::string executionEndpoint(bridgeprotocol::ExecutionTarget const& target)
{
    auto const endpoint = text::trimRight(text::trim(target.Endpoint), "/");
    return std::string(endpoint.empty() ? bridgeprotocol::CanonicalEndpoint(text::trim(target.BackendID)) : endpoint);
}

bool hasBackendKey(bridgeprotocol::ExecutionTarget const& target)
{
    return target.BackendID == "openrouter" || target.BackendID == "opencode-go";
}

} // namespace zelvik::runs
