#include "base/log.h"
#include "fuzz/fuzz.h"
#include "net/http_connection.h"

#include <sys/socket.h>

namespace zelvik::fuzz {

namespace {

// Nothing else runs while the server does, so the input and the responses must fit into the socket's buffers.
constexpr std::size_t maxInputSize = 16 << 10;
constexpr int maxRequests = 16;

std::string describe(http::Request& request)
{
    require(request.path.find('\0') == std::string::npos, "the path has no NUL");
    auto text = fmt::format("{} {} {}\n", request.method, request.path, request.query);
    for (auto const& [name, value] : request.headers) {
        require((name + value).find_first_of("\r\n") == std::string::npos, "a header has no line break");
        text += fmt::format("{}: {}\n", name, value);
    }
    auto const body = request.body();
    return text + (body ? "body: " + *body : "error: " + body.error().text());
}

std::string readResponses(Socket& client)
{
    std::string responses;
    std::string buffer(4 * maxInputSize, '\0');
    while (auto const count = client.read(buffer.data(), buffer.size()).value_or(0)) {
        std::string_view const packet(buffer.data(), count);
        if (!packet.starts_with("HTTP/1.1 100 ")) // sent only if the body hasn't arrived yet
            responses += packet;
    }
    return responses;
}

// Returns the responses of a server that echoes each request and receives one piece per read.
std::string serve(std::vector<std::string_view> const& pieces)
{
    int ends[2];
    require(socketpair(AF_UNIX, SOCK_SEQPACKET, 0, ends) == 0, "socketpair() succeeds");
    Socket client(ends[0]);
    for (auto const piece : pieces)
        require(client.write({ piece }).has_value(), "the input fits into the socket");
    client.shutdownWrite();

    int requests = 0;
    http::Handler const echo = [&](http::Request& request, http::Reply& reply) {
        if (++requests == maxRequests)
            reply.headers.set("Connection", "close");
        reply.send(200, describe(request));
    };
    http::ServedConnection connection(Socket(ends[1]), silentLog());
    connection.serve(echo);
    return readResponses(client);
}

} // namespace

void testInput(std::string_view input)
{
    if (!input.empty() && input.size() <= maxInputSize)
        requireEqual(serve({ input }), serve(splitRandomly(input)), "splitting the input doesn't change the responses");
}

} // namespace zelvik::fuzz
