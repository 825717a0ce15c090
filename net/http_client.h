// An HTTP client with TLS. A call returns as soon as its context ends.
#pragma once

#include "net/http.h"

#include <span>

namespace zelvik::http {

struct ClientResponse;

// A request body that is read while it is sent, and again if it has to be resent.
struct BodySource {
    std::uint64_t size = 0;
    std::function<Result<>(std::uint64_t offset, std::span<char>)> read; // fills the span; never asked beyond the size
};

// A request body that is sent while it arrives. Only its first part is kept, in case that the server has just closed
// the pooled connection, so the request must not follow redirects.
struct BodyStream {
    std::optional<std::uint64_t> size;         // if unknown, the body is sent in chunks
    std::function<Result<std::string>()> next; // waits for the next bytes; empty at the end
};

struct ClientRequest {
    std::string method = "GET";
    std::string url; // a user and password in it are sent as Authorization
    Headers headers;
    std::string body;
    std::optional<BodySource> bodySource; // instead of `body`
    std::optional<BodyStream> bodyStream; // instead of `body`

    Duration timeout = {};               // for the whole call, including the body; 0 means none
    Duration maxSilence = {};            // how long no byte may be sent or received; 0 means no limit
    std::size_t bodyLimit = maximumBody; // of the response, after decompression
    bool truncateAtLimit = false;        // truncate a longer response instead of failing

    // The maximum number of redirects to follow; with 0 the redirect itself is returned. A redirect to another scheme,
    // host or port drops all headers except a few harmless ones such as Accept, so credentials are never forwarded.
    int redirects = 10;
    // Called with the full URL before each request, including redirects. An error fails the call.
    std::function<Result<>(std::string const& url)> allowUrl;
    // Called with each IP address of the host ("203.0.113.7", "2001:db8::1") before connecting; only these addresses
    // are then used. An error fails the call. Such a call uses no proxy and no pooled connection.
    std::function<Result<>(std::string const& address)> allowAddress;
    bool useProxy = true; // from the environment; never used for loopback
    // For a server on this computer: fail before anything is sent if it belongs to another user. When the server has
    // exited, any user can listen on its port.
    bool onlyOwnServer = false;

    // Called once, when the status and headers have arrived, before the body.
    std::function<void(ClientResponse const&)> onHeaders;
    // Receives the body in pieces, without a limit, instead of ClientResponse::body. An error fails the call. Only for
    // statuses 200-299, unless onBodyOfErrors is set.
    std::function<Result<>(std::string_view piece)> onBody;
    bool onBodyOfErrors = false;
    bool decompress = true; // if false, the response is passed on as the server sent it
};

struct ClientResponse {
    int status = 0;
    Headers headers;
    std::string body;
    std::string url; // after redirects
    bool truncated = false;
};

// Every status counts as a response. Errors mean that there was none: Cause::Cancelled, Cause::DeadlineExceeded,
// Cause::NotFound for an unknown host, or a connection error. They never contain the request's headers or URL.
// Connections are reused. The first call in a process takes about 10 ms longer.
Result<ClientResponse> send(Context const&, ClientRequest const&);

// What sends a request; tests pass their own.
using Fetch = std::function<Result<ClientResponse>(Context const&, ClientRequest const&)>;

// An `allowUrl` that refuses plain HTTP, also after a redirect.
Result<> httpsOnly(std::string const& url);

} // namespace zelvik::http
