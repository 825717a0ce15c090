// Runs Claude Code and Codex on a model of an OpenRouter service instead of the user's own subscription.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace zelvik::launch {

struct openRouterOverride {
    std::string BaseURL;
    std::string Model;
    std::string APIKey; // never store or log it

    bool active() const; // with a key and an address
};

// "local", "subscription", "opencode-go" or "openrouter", which unknown names mean too.
std::string normalizeEngineProvider(std::string_view);

// What the tool needs in its environment, as "NAME=value"; nothing for an inactive override and for other tools.
std::vector<std::string> openRouterCLIEnv(std::string_view cli, openRouterOverride const&);

// The tool's arguments with those that select the override's provider and model. Only Codex needs any.
std::vector<std::string> applyOpenRouterArgs(
    std::string_view cli, std::vector<std::string> arguments, openRouterOverride const&);

} // namespace zelvik::launch
