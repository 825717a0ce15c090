// Fetches a public web page as Markdown.
#pragma once

#include "base/context.h"
#include "lib/web/web_guard.h"

#include <functional>
#include <string>

namespace zelvik::webtools {

constexpr Duration webFetchTimeout = std::chrono::seconds(30); // for a whole fetch or search
constexpr std::size_t webFetchMaxBytes = 5 << 20;              // of a page; what follows is ignored

extern char const* const webUserAgent;

using AddressRule = std::function<Result<>(std::string const& address)>;

// Converts the page whatever its content type. Every address connected to, including after redirects, must be public.
// Only tests pass another rule.
Result<std::string> FetchURLAsMarkdown(
    Context const&, std::string const& url, AddressRule const& addressSafe = WebAddressSafe);

} // namespace zelvik::webtools
