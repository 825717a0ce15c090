#include "mcp/catalogue.h"

#include "base/text.h"

#include <algorithm>

namespace zelvik::mcp {

namespace {

Result<mcpResult> callFirst(std::vector<ToolGroup*> const& order, Context const& context, std::string const& name,
    json::Object const& arguments)
{
    for (auto* group : order) {
        if (auto result = group->call(context, name, arguments))
            return *std::move(result);
    }
    return fail("unknown tool: {}", text::abbreviate(name));
}

} // namespace

// The orders for listing and calling differ on purpose. The wiki tools are listed first; the web tools and propose_edit
// can be called but are listed only for the local chat. Calls try the conversation's tools first, then the built-in
// ones, and the synced tools last, so that a synced tool can never shadow a built-in one.
ToolCatalogue::ToolCatalogue(ToolGroups const& groups)
    : listed_ { groups.wiki, groups.permission, groups.office, groups.synced, groups.builder, groups.video,
        groups.write, groups.skills }
    , called_ { groups.skills, groups.builder }
    , invoked_ { groups.video, groups.permission, groups.web, groups.edit, groups.wiki, groups.write, groups.office,
        groups.synced }
    , chatListed_ { groups.wiki, groups.edit, groups.office, groups.write, groups.web, groups.synced }
{
    called_.insert(called_.end(), invoked_.begin(), invoked_.end());
    for (auto* order : { &listed_, &called_, &invoked_, &chatListed_ })
        std::erase(*order, nullptr);
}

std::vector<toolDefinition> ToolCatalogue::definitions(Context const& context) const
{
    std::vector<toolDefinition> all;
    for (auto* group : listed_)
        std::ranges::move(group->definitions(context), std::back_inserter(all));
    return all;
}

Result<mcpResult> ToolCatalogue::call(
    Context const& context, std::string const& name, json::Object const& arguments) const
{
    return callFirst(called_, context, name, arguments);
}

Result<mcpResult> ToolCatalogue::invokeTool(
    Context const& context, std::string const& name, json::Object const& arguments) const
{
    return withoutPictures(TRY(callFirst(invoked_, context, name, arguments)));
}

json::Array ToolCatalogue::openAIToolSchemas(Context const& context) const
{
    json::Array tools;
    for (auto* group : chatListed_) {
        for (auto const& definition : group->definitions(context)) {
            auto const member = [&](std::string_view key) {
                auto const* value = definition.find(key);
                return value ? *value : json::Value();
            };
            tools.push_back(json::Object { { "type", "function" },
                { "function",
                    json::Object { { "name", member("name") }, { "description", member("description") },
                        { "parameters", member("inputSchema") } } } });
        }
    }
    return tools;
}

} // namespace zelvik::mcp
