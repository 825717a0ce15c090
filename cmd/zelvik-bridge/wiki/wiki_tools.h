// The tools that search, read and list the wiki.
#pragma once

#include "core/config_file.h"
#include "mcp/tool.h"
#include "wiki/hybrid_search.h"

namespace zelvik {

class WikiTools final : public ToolGroup {
public:
    WikiTools(ConfigStore const& config, WikiQueries const& wiki, HybridSearch& search)
        : config_(config)
        , wiki_(wiki)
        , search_(search)
    {
    }

    std::vector<toolDefinition> definitions(Context const&) override;
    std::optional<Result<mcpResult>> call(
        Context const&, std::string const& name, json::Object const& arguments) override;

private:
    Result<mcpResult> toolSearch(Context const&, json::Object const& arguments);
    Result<mcpResult> toolReadDoc(Context const&, json::Object const& arguments);
    Result<mcpResult> toolListRecent(Context const&, json::Object const& arguments);
    Result<mcpResult> toolListDocuments(Context const&, json::Object const& arguments);
    Result<mcpResult> toolListSpaces(Context const&, json::Object const& arguments);

    ConfigStore const& config_;
    WikiQueries const& wiki_;
    HybridSearch& search_;
};

} // namespace zelvik
