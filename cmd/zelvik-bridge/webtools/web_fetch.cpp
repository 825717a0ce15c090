/*
 * Fetches a page over HTTP and converts it to Markdown. The URL is checked before anything is
 * sent, and callbacks check the URLs and addresses that the HTTP client goes on to use. The same
 * callbacks record the number of requests, the last refusal and the status, from which the wording
 * of a failure is chosen.
 */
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
    http::ClientRequest request {
        .url = url, .timeout = webFetchTimeout, .bodyLimit = webFetchMaxBytes, .truncateAtLimit = true
    };
    request.headers.set("User-Agent", webUserAgent);
    request.headers.set("Accept", "text/html,application/xhtml+xml,text/plain;q=0.9,*/*;q=0.8");
    request.allowUrl = [&](std::string const& next) {
        // The first URL counts as well, so 1 means that no redirect was followed.
        ++requests;
        return WebURLSafe(next);
    };
    bool refused = false;
    request.allowAddress = [&](std::string const& address) {
        auto const safe = addressSafe(address);
        refused = !safe;
        return safe;
    };
    request.onHeaders = [&](http::ClientResponse const& head) { status = head.status; };

    auto const response = http::send(context, request);
    // Tested before the response, so that an HTTP error wins over a body that then failed to
    // arrive.
    if (status >= 400)
        return fail("fetch returned HTTP {}", status);
    if (!response) {
        // A refused or unresolvable URL is reported unchanged; after a redirect it counts as a failed fetch.
        if (requests == 1 && (refused || response.error().is(Cause::NotFound)))
            return fail(response.error());
        // A nonzero status means that the headers had come and the body broke off.
        return fail(response.error().within(status ? "read body" : "fetch failed"));
    }
    // If the conversion fails, the page is returned as it came.
    return HTMLToMarkdown(response->body).value_or(response->body);
}

} // namespace zelvik::webtools
