// The tools that search, read and list the wiki.
#pragma once

#include "core/config_file.h"
#include "mcp/tool.h"
#include "wiki/hybrid_search.h"

namespace zelvik::wiki {

class WikiTools final : public mcp::ToolGroup {
public:
    WikiTools(
        ConfigStore const& config, WikiQueries const& wiki, HybridSearch& search, Clock const& clock = systemClock())
        : config_(config)
        , wiki_(wiki)
        , search_(search)
        , clock_(clock)
    {
    }

    std::vector<mcp::toolDefinition> definitions(Context const&) override;
    std::optional<Result<mcp::mcpResult>> call(
        Context const&, std::string const& name, json::Object const& arguments) override;

private:
    Result<mcp::mcpResult> toolSearch(Context const&, json::Object const& arguments);
    Result<mcp::mcpResult> toolReadDoc(Context const&, json::Object const& arguments);
    Result<mcp::mcpResult> toolListRecent(Context const&, json::Object const& arguments);
    Result<mcp::mcpResult> toolListDocuments(Context const&, json::Object const& arguments);
    Result<mcp::mcpResult> toolListSpaces(Context const&, json::Object const& arguments);
    std::string outdatedNote(Context const&) const; // empty while the wiki is synced
    std::string missingNote(Context const&) const;  // empty if all of the team's documents are here
    mcp::Hint hintForNothing(Context const&) const;
    mcp::mcpResult searchResult(
        Context const&, std::string_view label, std::vector<docRow> const& rows, WikiScope) const;

    ConfigStore const& config_;
    WikiQueries const& wiki_;
    HybridSearch& search_;
    Clock const& clock_;
};

} // namespace zelvik::wiki
