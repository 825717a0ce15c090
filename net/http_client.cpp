#include "net/http_client.h"

#include "base/text.h"
#include "net/host_lookup.h"
#include "net/http_transfer.h"

namespace zelvik::http {

namespace {

// A line break would let a value smuggle in headers of its own.
Result<> checkHeaders(Headers const& headers)
{
    constexpr std::string_view breaks("\r\n\0", 3);
    for (auto const& [name, value] : headers) {
        if (name.find_first_of(breaks) != std::string::npos || value.find_first_of(breaks) != std::string::npos)
            return fail("the header {} holds a line break", text::quote(name));
    }
    return {};
}

Result<ClientResponse> ask(Context const& context, Curl const& curl, ClientRequest const& outgoing, Step const& step)
{
    if (outgoing.allowUrl)
        TRY(outgoing.allowUrl(step.address.text()));
    std::vector<std::string> addresses;
    if (outgoing.allowAddress) {
        addresses = TRY(lookUpHost(context, step.address.host()));
        for (auto const& address : addresses)
            TRY(outgoing.allowAddress(address));
    }
    return transfer(context, curl, outgoing, step, addresses);
}

// As browsers do it: a changed method loses its body, and another origin learns nothing about who asks.
Result<> follow(Step& step, ClientResponse const& answer)
{
    auto const origin = step.address.origin();
    TRY(step.address.go(std::string(answer.headers.get("Location"))));
    bool const moved = answer.status == 301 || answer.status == 302;
    if ((moved && step.method == "POST") || (answer.status == 303 && step.method != "HEAD")) {
        step.method = "GET";
        step.body = {};
        step.headers.remove("Content-Type");
    }
    if (step.address.origin() != origin) {
        Headers harmless;
        for (auto const name : { "Accept", "Accept-Language", "Content-Type", "Range", "User-Agent" }) {
            if (step.headers.has(name))
                harmless.set(name, std::string(step.headers.get(name)));
        }
        step.headers = std::move(harmless);
    }
    return {};
}

} // namespace

Result<ClientResponse> send(Context const& context, ClientRequest const& outgoing)
{
    TRY(checkHeaders(outgoing.headers));
    auto const& curl = *TRY(loadCurl());
    auto const limited = outgoing.timeout > Duration::zero() ? context.withTimeout(outgoing.timeout) : context;
    Step step { CurlAddress(curl), outgoing.method, outgoing.headers, outgoing.body };
    TRY(step.address.go(outgoing.url));
    for (int followed = 0;; ++followed) {
        if (!step.address.authorization().empty() && !step.headers.has("Authorization"))
            step.headers.set("Authorization", step.address.authorization());
        auto answer = TRY(ask(limited, curl, outgoing, step));
        if (outgoing.redirects == 0 || !leadsOn(answer)) {
            answer.url = step.address.text();
            return answer;
        }
        if (followed == outgoing.redirects)
            return fail("stopped after {} redirects", followed);
        TRY(follow(step, answer));
    }
}

Result<> httpsOnly(std::string const& url)
{
    if (!url.starts_with("https://"))
        return fail("refusing the unprotected address {}", url);
    return {};
}

} // namespace zelvik::http
