#include "gateway/forwarding.h"

#include "base/number.h"
#include "base/percent.h"
#include "base/text.h"
#include "net/http_client.h"

namespace zelvik::gateway {

namespace {

// The HTTP client sets these for its own connection.
constexpr auto connectionHeaders = { "Connection", "Content-Length", "Expect", "Host", "Transfer-Encoding" };

http::Headers withoutConnection(http::Headers headers)
{
    for (auto const* const name : connectionHeaders)
        headers.remove(name);
    return headers;
}

// Nothing if the request has no body. The server has checked these headers.
std::optional<http::BodyStream> bodyOf(http::Request const& request)
{
    http::BodyStream body { .size = std::nullopt, .next = request.readBody };
    if (request.headers.has("Transfer-Encoding"))
        return body;
    body.size = text::toNumber<std::uint64_t>(request.headers.get("Content-Length")).value_or(0);
    return body.size > 0 ? std::optional(body) : std::nullopt;
}

} // namespace

std::string escapePath(std::string_view path)
{
    return text::replaceAll(text::percentEncode(path), "%2F", "/");
}

void forwardRequest(http::Request& request, http::Reply& reply, std::string url, Duration timeout)
{
    if (!request.query.empty())
        url += "?" + request.query;
    bool const isLocalServer = url.starts_with("http://127.0.0.1:"); // a local model's
    http::ClientRequest forwarded {
        .method = request.method,
        .url = std::move(url),
        .headers = withoutConnection(request.headers),
        .bodyStream = bodyOf(request),
        .timeout = timeout,
        .redirects = 0,
        .onlyOwnServer = isLocalServer,
        .onHeaders =
            [&](http::ClientResponse const& response) {
                auto headers = withoutConnection(response.headers);
                for (auto const& [name, value] : reply.headers) // what the gate has set holds here too
                    headers.set(name, value);
                reply.headers = std::move(headers);
                (void)reply.begin(response.status); // if it fails, so does the next write
            },
        .onBody = [&](std::string_view piece) { return reply.write(piece); },
        .onBodyOfErrors = true,
        .decompress = false,
    };
    if (http::send(request.context, forwarded))
        return;
    if (reply.started())
        reply.abort();
    else
        http::writePlainError(reply, 502, "provider request failed");
}

} // namespace zelvik::gateway
