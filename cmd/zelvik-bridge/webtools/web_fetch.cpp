#include "webtools/web_fetch.h"

#include "lib/bridgeprotocol/service_hosts.h"
#include "lib/documents/html_to_markdown.h"
#include "net/http_client.h"

namespace zelvik::webtools {

char const* const webUserAgent = "Mozilla/5.0 (compatible; ZelvikAssistant/1.0; +https://" ZELVIK_WEB_HOST ")";

Result<std::string> FetchURLAsMarkdown(Context const& context, std::string const& url, AddressRule const& addressSafe)
{
    TRY(WebURLSafe(url));
    int requests = 0;
    int status = 0;
    http::ClientRequest page {
        .url = url, .timeout = webFetchTimeout, .bodyLimit = webFetchMaxBytes, .truncateAtLimit = true
    };
    page.headers.set("User-Agent", webUserAgent);
    page.headers.set("Accept", "text/html,application/xhtml+xml,text/plain;q=0.9,*/*;q=0.8");
    page.allowUrl = [&](std::string const& next) {
        ++requests;
        return WebURLSafe(next);
    };
    bool refused = false;
    page.allowAddress = [&](std::string const& address) {
        auto const safe = addressSafe(address);
        refused = !safe;
        return safe;
    };
    page.onHeaders = [&](http::ClientResponse const& head) { status = head.status; };

    auto const answer = http::send(context, page);
    if (status >= 400)
        return fail("fetch returned HTTP {}", status);
    if (!answer) {
        // The address that was asked for is judged, a redirect's is part of the fetch.
        if (requests == 1 && (refused || answer.error().is(Cause::NotFound)))
            return fail(answer.error());
        return fail(answer.error().within(status ? "read body" : "fetch failed"));
    }
    return HTMLToMarkdown(answer->body).value_or(answer->body);
}

} // namespace zelvik::webtools
