#include "lib/bridge/loopback_client.h"

#include "base/text.h"
#include "common/app_configuration.h"
#include "net/curl_address.h"
#include "net/http_head.h"
#include "platform/peer_user.h"
#include "platform/socket.h"

namespace zelvik {

using namespace std::chrono_literals;

// Applies separately to connecting, to writing and to each read, whereas request_timeout limits a
// request as a whole.
constexpr Duration idle_timeout = 3s;
constexpr Duration request_timeout = 30s;
constexpr Duration INFO_PROBE_TIMEOUT = 500ms;

static Result<std::string> read_to_end(Context const& context, Socket& connection)
{
    std::string reply;
    char buffer[16 << 10];
    // Each read gets a new timeout, so a long reply may take more than 3 s as long as data keeps
    // arriving. A count of 0 means that the server has closed the connection.
    while (auto const count = TRY(connection.read(buffer, sizeof buffer, context.withTimeout(idle_timeout)))) {
        reply.append(buffer, count);
        if (reply.size() > http::maximumBody)
            return fail("the reply is too long");
    }
    // Checked on the whole reply, because a read may end in the middle of a character.
    if (!text::isValidUtf8(reply))
        return fail("invalid UTF-8");
    return reply;
}

std::string bridge_url(std::uint16_t port, std::string_view path)
{
    return fmt::format("http://127.0.0.1:{}{}", port, path);
}

Result<http::ClientResponse> send_to_bridge(Context const& context, http::ClientRequest request)
{
    // Set here, after the caller has filled in the request, so that no caller can loosen these
    // two.
    request.redirects = 0;
    request.onlyOwnServer = true;
    return http::send(context, request);
}

Result<json::Value> post_loopback_raw(Context const& context, std::string const& url, json::Value const& body)
{
    http::CurlAddress address(*TRY(http::loadCurl()));
    TRY(within("url", address.resolve(url)));
    auto const normalized_url = address.text();
    auto const path_start = normalized_url.find('/', normalized_url.find("//") + 2);
    auto const path = normalized_url.substr(path_start, normalized_url.find('?') - path_start);
    auto const content = json::encode(body);
    // "Connection: close" makes the server close the connection after its reply, which is how
    // read_to_end() recognises the end.
    auto const head = fmt::format("POST {} HTTP/1.1\r\nHost: {}:{}\r\nContent-Type: application/json\r\n"
                                  "Content-Length: {}\r\nConnection: close\r\n\r\n",
        path, address.host(), address.port(), content.size());

    auto connection
        = TRY(Socket::connect(context.withTimeout(idle_timeout), address.host(), std::stoi(address.port())));
    // Needs an open connection, and must precede the first write so that another user's server
    // receives nothing.
    TRY(checkServerUser(connection.descriptor()));
    connection.setWriteTimeout(idle_timeout);
    TRY(within("send headers", connection.write({ head })));
    TRY(within("send body", connection.write({ content })));
    auto const reply = TRY(within("read", read_to_end(context, connection)));

    constexpr std::string_view separator = "\r\n\r\n";
    // The status line and the headers are skipped unread. In "HTTP/1.1 200 OK\r\n\r\n{}" the
    // separator is at 15 and the body starts at 19.
    auto const head_end = reply.find(separator);
    if (head_end == std::string::npos)
        return fail("no body separator");
    return within("parse response", json::decode(std::string_view(reply).substr(head_end + separator.size())));
}

Result<json::Value> post_bridge_json(
    Context const& context, std::string const& url, std::string const& token, json::Value const& body)
{
    http::ClientRequest request {
        .method = "POST", .url = url, .body = json::encode(body), .timeout = request_timeout
    };
    request.headers.set("Authorization", "Bearer " + token);
    request.headers.set("Content-Type", "application/json");
    auto const response = TRY(within("request", send_to_bridge(context, std::move(request))));
    if (response.status < 200 || response.status > 299) {
        auto const phrase = http::reasonPhrase(response.status);
        return fail("bridge HTTP {} {}", response.status, phrase.empty() ? "<unknown status code>" : phrase);
    }
    return within("parse response", json::decode(response.body));
}

bool is_active_bridge(Context const& context, std::uint16_t port, Duration timeout)
{
    // No reply, a status outside 2xx, invalid JSON and another name all mean false; callers can't
    // tell them apart.
    auto const response = send_to_bridge(context, { .url = bridge_url(port, "/info"), .timeout = timeout });
    if (!response || response->status < 200 || response->status > 299)
        return false;
    auto const info = json::decode(response->body);
    return info && info->textAt("name") == BRIDGE_PROGRAM;
}

Result<std::uint16_t> resolve_bridge_port(Context const& context, Result<Path> const& config)
{
    auto const path = TRY(within("config path", config));
    auto const port = configured_bridge_port(TRY(read_bridge_config(path)));
    if (!port)
        return fail("bridge_port not yet written - daemon may still be starting");
    if (!is_active_bridge(context, *port, INFO_PROBE_TIMEOUT))
        return fail("bridge_port {} is not the active Zelvik bridge - daemon may still be starting", *port);
    return *port;
}

} // namespace zelvik
