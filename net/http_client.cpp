#include "net/http_client.h"

#include "base/text.h"
#include "net/host_lookup.h"
#include "net/http_transfer.h"

namespace zelvik::http {

namespace {

// A line break would allow header injection.
Result<> checkHeaders(Headers const& headers)
{
    constexpr std::string_view breaks("\r\n\0", 3);
    for (auto const& [name, value] : headers) {
        if (name.find_first_of(breaks) != std::string::npos || value.find_first_of(breaks) != std::string::npos)
            return fail("the header {} holds a line break", text::quote(name));
    }
    return {};
}

Result<ClientResponse> sendOnce(
    Context const& context, Curl const& curl, ClientRequest const& request, RequestAttempt const& attempt)
{
    if (request.allowUrl)
        TRY(request.allowUrl(attempt.address.text()));
    std::vector<std::string> addresses;
    if (request.allowAddress) {
        addresses = TRY(lookUpHost(context, attempt.address.host()));
        for (auto const& address : addresses)
            TRY(request.allowAddress(address));
    }
    return transfer(context, curl, request, attempt, addresses);
}

// As in browsers: changing the method drops the body, and another origin gets no credentials.
Result<> followRedirect(RequestAttempt& attempt, ClientResponse const& response)
{
    auto const origin = attempt.address.origin();
    TRY(attempt.address.resolve(std::string(response.headers.get("Location"))));
    bool const moved = response.status == 301 || response.status == 302;
    if ((moved && attempt.method == "POST") || (response.status == 303 && attempt.method != "HEAD")) {
        attempt.method = "GET";
        attempt.body = {};
        attempt.bodySource = nullptr;
        attempt.headers.remove("Content-Type");
    }
    if (attempt.address.origin() != origin) {
        Headers harmless;
        for (auto const name :
            { "Accept", "Accept-Encoding", "Accept-Language", "Content-Type", "Range", "User-Agent" }) {
            if (attempt.headers.has(name))
                harmless.set(name, std::string(attempt.headers.get(name)));
        }
        attempt.headers = std::move(harmless);
    }
    return {};
}

} // namespace

Result<ClientResponse> send(Context const& context, ClientRequest const& request)
{
    TRY(checkHeaders(request.headers));
    if (request.bodyStream && request.redirects > 0)
        return fail("a streamed body can't follow redirects");
    auto const& curl = *TRY(loadCurl());
    auto const limited = request.timeout > Duration::zero() ? context.withTimeout(request.timeout) : context;
    RequestAttempt attempt { CurlAddress(curl), request.method, request.headers, request.body,
        request.bodySource ? &*request.bodySource : nullptr };
    TRY(attempt.address.resolve(request.url));
    for (int followed = 0;; ++followed) {
        if (!attempt.address.authorization().empty() && !attempt.headers.has("Authorization"))
            attempt.headers.set("Authorization", attempt.address.authorization());
        auto response = TRY(sendOnce(limited, curl, request, attempt));
        if (request.redirects == 0 || !isRedirect(response)) {
            response.url = attempt.address.text();
            return response;
        }
        if (followed == request.redirects)
            return fail("stopped after {} redirects", followed);
        TRY(followRedirect(attempt, response));
    }
}

Result<> httpsOnly(std::string const& url)
{
    if (!url.starts_with("https://"))
        return fail("refusing the unprotected address {}", url);
    return {};
}

} // namespace zelvik::http
