// One page of the public web, as an assistant reads it.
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

// The page as Markdown, whatever its type. Every address on the way to it, redirects included, must be a public one:
// the rule differs in tests only.
Result<std::string> FetchURLAsMarkdown(
    Context const&, std::string const& url, AddressRule const& addressSafe = WebAddressSafe);

} // namespace zelvik::webtools
