// Searching the public web.
#pragma once

#include "base/context.h"
#include "lib/web/search_results.h"

#include <functional>

namespace zelvik::webtools {

// Returns at most `limit` results.
using WebSearchProvider
    = std::function<Result<std::vector<SearchResult>>(Context const&, std::string const& query, std::size_t limit)>;

// Parses the search engine's HTML results page. Only tests pass another URL.
WebSearchProvider duckDuckGoSearch(std::string url = "https://html.duckduckgo.com/html/");

// A limit outside 1 to 10 becomes 5.
Result<std::vector<SearchResult>> WebSearch(Context const&, std::string const& query, std::int64_t limit,
    WebSearchProvider const& provider = duckDuckGoSearch());

} // namespace zelvik::webtools
