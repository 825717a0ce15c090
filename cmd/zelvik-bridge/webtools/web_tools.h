// The web_fetch and web_search tools. They require the user to allow web access.
#pragma once

#include "core/config_file.h"
#include "mcp/tool.h"
#include "webtools/web_search.h"

namespace zelvik::webtools {

// Groups the two web tools behind the general tool interface. The engine can be replaced through
// the constructor, which lets a search run without the public service.
class WebTools final : public mcp::ToolGroup {
public:
    explicit WebTools(ConfigStore const& config, WebSearchProvider engine = duckDuckGoSearch())
        : config_(config)
        , engine_(std::move(engine))
    {
    }

    std::vector<mcp::toolDefinition> definitions(Context const&) override;
    std::optional<Result<mcp::mcpResult>> call(
        Context const&, std::string const& name, json::Object const& arguments) override;

private:
    Result<mcp::mcpResult> toolWebFetch(Context const&, json::Object const& arguments) const;
    Result<mcp::mcpResult> toolWebSearch(Context const&, json::Object const& arguments) const;

    // A reference, so that each snapshot shows the current setting. The store must outlive this
    // object.
    ConfigStore const& config_;
    WebSearchProvider const engine_;
};

} // namespace zelvik::webtools
