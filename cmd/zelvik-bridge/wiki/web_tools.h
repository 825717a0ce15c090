// web_fetch and web_search: the public web, as far as the user allows it.
#pragma once

#include "core/config_file.h"
#include "mcp/tool.h"
#include "web/web_search.h"

namespace zelvik {

class WebTools final : public ToolGroup {
public:
    explicit WebTools(ConfigStore const& config, WebSearchProvider engine = duckDuckGoSearch())
        : config_(config)
        , engine_(std::move(engine))
    {
    }

    std::vector<toolDefinition> definitions(Context const&) override;
    std::optional<Result<mcpResult>> call(
        Context const&, std::string const& name, json::Object const& arguments) override;

private:
    Result<mcpResult> toolWebFetch(Context const&, json::Object const& arguments) const;
    Result<mcpResult> toolWebSearch(Context const&, json::Object const& arguments) const;

    ConfigStore const& config_;
    WebSearchProvider const engine_;
};

} // namespace zelvik
