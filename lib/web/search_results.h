// Extracts the results from a search engine's HTML page.
#pragma once

#include "base/json.h"

#include <string>
#include <string_view>
#include <vector>

namespace zelvik {

struct SearchResult {
    std::string Title;
    std::string URL;
    std::string Snippet;
    static constexpr auto fields = json::fields(json::field("title", &SearchResult::Title),
        json::field("url", &SearchResult::URL), json::field("snippet", &SearchResult::Snippet));

    bool operator==(SearchResult const&) const = default;
};

// The first results of a DuckDuckGo page, in its order; they have no snippets.
Result<std::vector<SearchResult>> extractDDGResults(std::string_view page, std::size_t limit);

// The target of a result link, which may be wrapped in a redirect. Empty if it is not a web URL.
std::string unwrapDDGRedirect(std::string link);

} // namespace zelvik
