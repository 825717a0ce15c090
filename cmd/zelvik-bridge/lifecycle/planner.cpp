/*
 * Reduces a requested planner name to a known one and swaps "local" for "cloud" where no local
 * model can serve.
 */
#include "lifecycle/planner.h"

#include "base/text.h"
#include "providers/cloud_adapter.h"

namespace zelvik::lifecycle {

std::string normalizePlanner(std::string_view name)
{
    auto normalized = text::toLower(text::trim(name));
    return text::isOneOf(normalized, { "cloud", "codex", "claude", "opencode" }) ? normalized : "local";
}

std::string effectivePlanner(
    ConfigStore const& config, llmserver::LocalModels const& models, std::string_view requested)
{
    auto planner = normalizePlanner(requested);
    // An unknown name has become "local" by now, so it can end up as "cloud" too; a named tool
    // such as "codex" is kept.
    if (planner == "local" && !models.localModelAvailable() && providers::cloudAuthReady(config.snapshot()))
        return "cloud";
    return planner;
}

} // namespace zelvik::lifecycle
