#include "launch/open_router.h"

#include "base/text.h"

#include <algorithm>
#include <fmt/core.h>

namespace zelvik::launch {

bool openRouterOverride::active() const
{
    return !text::isBlank(APIKey) && !text::isBlank(BaseURL);
}

std::string normalizeEngineProvider(std::string_view provider)
{
    auto const name = text::toLower(text::trim(provider));
    if (name == "local")
        return "local";
    if (text::isOneOf(name, { "native", "subscription" }))
        return "subscription";
    return text::isOneOf(name, { "opencode", "opencode-go" }) ? "opencode-go" : "openrouter";
}

std::vector<std::string> openRouterCLIEnv(std::string_view cli, openRouterOverride const& settings)
{
    if (!settings.active())
        return {};
    if (cli == "codex")
        return { "OPENROUTER_API_KEY=" + settings.APIKey };
    if (cli != "claude")
        return {};
    // Claude Code appends "/v1/messages" to the address.
    std::string_view address = settings.BaseURL;
    if (auto const path = text::trimRight(address, "/"); path.ends_with("/v1"))
        address = path.substr(0, path.size() - 3);
    return { fmt::format("ANTHROPIC_BASE_URL={}", address), "ANTHROPIC_AUTH_TOKEN=" + settings.APIKey,
        "ANTHROPIC_API_KEY=", "ANTHROPIC_MODEL=" + settings.Model };
}

std::vector<std::string> applyOpenRouterArgs(
    std::string_view cli, std::vector<std::string> arguments, openRouterOverride const& settings)
{
    if (cli != "codex" || !settings.active())
        return arguments;
    // Codex exits if "--model" is given twice.
    auto const model = std::ranges::find(arguments, "--model");
    if (auto const rest = std::ranges::find(arguments, "--"); model < rest)
        arguments.erase(model, std::ranges::next(model, 2, rest));
    // Once a "-c" follows "exec", Codex ignores those before it.
    arguments.insert(std::ranges::find(arguments, "--"),
        { "-c", "model_provider=openrouter", "-c", R"(model_providers.openrouter.name="OpenRouter")", "-c",
            fmt::format(R"(model_providers.openrouter.base_url="{}")", settings.BaseURL), "-c",
            R"(model_providers.openrouter.env_key="OPENROUTER_API_KEY")", "-c",
            R"(model_providers.openrouter.wire_api="responses")", "--model", settings.Model });
    return arguments;
}

} // namespace zelvik::launch
