#include "wiki/synced_tools.h"

#include "base/text.h"
#include "cloud/cloud_client.h"

#include <algorithm>

namespace zelvik::wiki {

std::optional<Result<mcp::mcpResult>> SyncedTools::call(
    Context const& context, std::string const& name, json::Object const& arguments)
{
    if (!isSyncedCLITool(context, name))
        return std::nullopt;
    return proxyCloudTool(context, name, arguments);
}

// A catalogue that can't be read offers no tools.
std::vector<mcp::toolDefinition> SyncedTools::syncedCLITools(Context const& context) const
{
    auto rows = cache_.read(context, "SELECT body FROM synced_tools_cache WHERE id = 1");
    if (!rows || !rows->next().value_or(false))
        return {};
    return parseToolCatalog(rows->text(0)).value_or(std::vector<mcp::toolDefinition>());
}

bool SyncedTools::isSyncedCLITool(Context const& context, std::string_view name) const
{
    return std::ranges::any_of(syncedCLITools(context), [&](mcp::toolDefinition const& definition) {
        auto const* const toolName = definition.find("name");
        return toolName && *toolName == json::Value(name);
    });
}

Result<mcp::mcpResult> SyncedTools::proxyCloudTool(
    Context const& context, std::string const& name, json::Object const& arguments) const
{
    cloud::CloudAccount const account(config_.snapshot());
    if (text::trim(account.base).empty() || text::trim(account.token).empty())
        return fail("cloud tools need an authenticated session");
    auto request = account.request("POST", "/cli-tools/invoke");
    request.headers.set("Content-Type", "application/json");
    request.body = json::encode(json::Object { { "name", name }, { "arguments", arguments } });
    request.timeout = std::chrono::seconds(60);

    auto const tool = "cloud tool " + text::quote(name);
    auto const response = TRY(within(tool, http::send(context, request)));
    if (response.status < 200 || response.status > 299)
        return fail("{} failed: HTTP {}", tool, response.status);
    auto result = json::decode(response.body);
    if (!result || !result->object())
        return fail("{}: bad response", tool);
    return result;
}

Result<std::vector<mcp::toolDefinition>> parseToolCatalog(std::string_view text)
{
    auto catalog = TRY(json::decode(text));
    auto* const definitions = catalog.array();
    if (!definitions || !std::ranges::all_of(*definitions, [](auto& entry) { return entry.object() != nullptr; }))
        return fail("expected a list of objects");
    return std::move(*definitions);
}

} // namespace zelvik::wiki
