/*
 * Offers web fetching and web search as tools, subject to the user's permission. definitions()
 * lists them and call() runs them, and both read the setting afresh, so a change takes effect
 * without a new WebTools. call() hands the arguments to a method for each tool, which turns the
 * result into text.
 */
#include "webtools/web_tools.h"

#include "webtools/web_fetch.h"

namespace zelvik::webtools {

std::vector<mcp::toolDefinition> WebTools::definitions(Context const&)
{
    // Built once, on the first call, and copied for each listing.
    static std::vector<mcp::toolDefinition> const webToolDefinitions {
        mcp::defineTool("web_fetch",
            "Fetch a web page by URL and return its readable content as Markdown. Use when the user gives a link or "
            "asks you to read a specific page. Requires the user to have granted web access.",
            { { "url", "string", "The http(s) URL to fetch.", true } }),
        mcp::defineTool("web_search",
            "Search the web for a query and return result titles + URLs. Use to discover sources; follow up with "
            "web_fetch to read one. Requires the user to have granted web access.",
            {
                { "query", "string", "Search query.", true },
                { "limit", "integer", "Max results (default 5)." },
            }),
    };
    return config_.snapshot().allow_web_access ? webToolDefinitions : std::vector<mcp::toolDefinition>();
}

std::optional<Result<mcp::mcpResult>> WebTools::call(
    Context const& context, std::string const& name, json::Object const& arguments)
{
    // No value means that the name is not one of this group's tools, which differs from a tool
    // that failed.
    if (name != "web_fetch" && name != "web_search")
        return std::nullopt;
    // Hiding the tools is not enough: a client may call one that it saw before permission was
    // withdrawn, or name one without listing them.
    if (!config_.snapshot().allow_web_access)
        return fail("web access disabled - the user must grant external access to use web tools");
    return name == "web_fetch" ? toolWebFetch(context, arguments) : toolWebSearch(context, arguments);
}

Result<mcp::mcpResult> WebTools::toolWebFetch(Context const& context, json::Object const& arguments) const
{
    auto const url = mcp::textArg(arguments, "url");
    if (url.empty())
        return fail("url is required");
    return mcp::textResult(TRY(FetchURLAsMarkdown(context, url)));
}

Result<mcp::mcpResult> WebTools::toolWebSearch(Context const& context, json::Object const& arguments) const
{
    auto const query = mcp::textArg(arguments, "query");
    // Catches an empty query. One made of spaces passes here and gets the same message from
    // WebSearch.
    if (query.empty())
        return fail("query is required");
    std::string text = "Search results:\n";
    // A missing limit becomes 5, and WebSearch corrects one out of range. Without hits, the
    // heading is returned alone.
    for (auto const& hit : TRY(WebSearch(context, query, mcp::intArg(arguments, "limit", 5), engine_)))
        text += fmt::format("- [{}]({})\n", hit.Title, hit.URL);
    return mcp::textResult(std::move(text));
}

} // namespace zelvik::webtools
