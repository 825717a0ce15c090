// An HTTP client with TLS. A call ends with its context at any moment.
#pragma once

#include "base/percent.h"
#include "net/http.h"

namespace zelvik::http {

struct ClientResponse;

struct ClientRequest {
    std::string method = "GET";
    std::string url; // a user and password in it are sent as Authorization
    Headers headers;
    std::string body;

    Duration timeout = {};               // for the whole exchange, its body included; 0 means none
    std::size_t bodyLimit = maximumBody; // of the answer, unpacked
    bool truncateAtLimit = false;        // a longer answer is cut instead of refused

    // How many redirects are followed; with 0 the redirect itself is the answer. One that leads to another scheme, host
    // or port carries no credentials along: only headers that say what the client can read.
    int redirects = 10;
    // Asked before each request, redirects included, with its full address. A refusal is the call's error.
    std::function<Result<>(std::string const& url)> allowUrl;
    // Asked with each address ("203.0.113.7", "2001:db8::1") that a host name stands for, before anything is connected;
    // only these addresses are then connected to. A refusal is the call's error. Such a call uses neither a proxy nor
    // connections that others have made.
    std::function<Result<>(std::string const& address)> allowAddress;
    bool useProxy = true; // as the environment names it; never for this computer itself

    // Told once the answer begins: its status and headers are there, its body is still to come.
    std::function<void(ClientResponse const&)> onHeaders;
    // Takes the body piece by piece, without a limit, instead of the answer's `body`; a failure ends the call. Only for
    // statuses 200-299.
    std::function<Result<>(std::string_view piece)> onBody;
};

struct ClientResponse {
    int status = 0;
    Headers headers;
    std::string body;
    std::string url; // where the last redirect led
    bool truncated = false;
};

// Any status is an answer. Errors are for exchanges that didn't come about: Cause::Cancelled, Cause::DeadlineExceeded,
// Cause::NotFound for an unknown host, or what the connection said; they never hold the request's headers or its
// address. Connections are kept and used again. The first call of a process takes some 10 ms more than the others.
Result<ClientResponse> send(Context const&, ClientRequest const&);

// An `allowUrl` for what must never travel unprotected, not even after a redirect.
Result<> httpsOnly(std::string const& url);

using text::percentDecode;
using text::percentEncode;

} // namespace zelvik::http
