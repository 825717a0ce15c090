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

Result<Answer> ask(Context const& context, Curl const& curl, Outgoing const& outgoing, Step const& step)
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
Result<> follow(Step& step, Answer const& answer)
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

Result<Answer> send(Context const& context, Outgoing const& outgoing)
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

std::string percentEncode(std::string_view text)
{
    std::string encoded;
    for (unsigned char const c : text) {
        bool const plain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9')
            || std::string_view("-_.~").find(static_cast<char>(c)) != std::string_view::npos;
        plain ? void(encoded += static_cast<char>(c)) : void(encoded += fmt::format("%{:02X}", c));
    }
    return encoded;
}

std::string percentDecode(std::string_view text)
{
    auto const digit = [](char c) { return c <= '9' ? c - '0' : (c | 0x20) - 'a' + 10; };
    auto const isDigit = [](char c) { return std::isxdigit(static_cast<unsigned char>(c)) != 0; };
    std::string decoded;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '%' && i + 2 < text.size() && isDigit(text[i + 1]) && isDigit(text[i + 2])) {
            decoded += static_cast<char>(digit(text[i + 1]) * 16 + digit(text[i + 2]));
            i += 2;
        } else {
            decoded += text[i];
        }
    }
    return decoded;
}

} // namespace zelvik::http
