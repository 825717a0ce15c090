/*
 * Searches the web through a replaceable provider. WebSearch checks the query and the limit and
 * then calls the provider. The one built here requests the engine's HTML page and extracts the
 * links from it.
 */
#include "webtools/web_search.h"

#include "base/percent.h"
#include "base/text.h"
#include "net/http_client.h"
#include "webtools/web_fetch.h"

namespace zelvik::webtools {

WebSearchProvider duckDuckGoSearch(std::string url)
{
    return [url = std::move(url)](Context const& context, std::string const& query,
               std::size_t limit) -> Result<std::vector<SearchResult>> {
        // Writes spaces in the form style: "tea & cake" becomes "tea+%26+cake".
        auto const escaped = text::replaceAll(text::percentEncode(query), "%20", "+");
        int status = 0;
        http::ClientRequest request { .url = url + "?q=" + escaped,
            .timeout = webFetchTimeout,
            .bodyLimit = webFetchMaxBytes,
            .truncateAtLimit = true,
            .useProxy = false };
        request.headers.set("User-Agent", webUserAgent);
        request.onHeaders = [&](http::ClientResponse const& head) { status = head.status; };
        auto const response = http::send(context, request);
        // No headers arrived, so the response must be an error.
        if (status == 0)
            return fail(response.error().within("web search unavailable"));
        // Stricter than a test for errors, because a 202 can carry a page without results.
        if (status != 200)
            return fail("web search returned HTTP {}", status);
        // The status was 200, but reading the body may still have failed.
        TRY(response);
        return within("parse search results", extractDDGResults(response->body, limit));
    };
}

Result<std::vector<SearchResult>> WebSearch(
    Context const& context, std::string const& query, std::int64_t limit, WebSearchProvider const& provider)
{
    if (text::trim(query).empty())
        return fail("query is required");
    // The query is passed on as typed. A limit of 0 or 11 becomes 5, while 10 stays.
    return provider(context, query, limit >= 1 && limit <= 10 ? limit : 5);
}

} // namespace zelvik::webtools
