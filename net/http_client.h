// An HTTP client with TLS. A call ends with its context at any moment.
#pragma once

#include "net/http.h"

namespace zelvik::http {

struct Outgoing {
    std::string method = "GET";
    std::string url;
    Headers headers;
    std::string body;

    Duration timeout = {};               // for the whole exchange, its body included; 0 means none
    std::size_t bodyLimit = maximumBody; // of the answer
    bool cutAtLimit = false;             // a longer answer is cut instead of refused

    // How many redirects are followed. One that leads to another host doesn't carry Authorization and cookies along.
    int redirects = 10;
    // Asked before each request, redirects included, with its full address. A refusal is the call's error.
    std::function<Result<>(std::string const& url)> allowUrl;
    // Asked with each address ("203.0.113.7", "2001:db8::1") that a connection is about to go to, after the look-up and
    // without another one. A refusal is the call's error.
    std::function<Result<>(std::string const& address)> allowAddress;
    bool useProxy = true; // as the environment names it

    // Takes the body piece by piece instead of the answer's `body`; a failure ends the call. Only for statuses 200-299.
    std::function<Result<>(std::string_view piece)> onBody;
};

struct Answer {
    int status = 0;
    Headers headers;
    std::string body;
    std::string url; // where the last redirect led
    bool cut = false;
};

// Any status is an answer. Errors are for exchanges that didn't come about: Cause::Cancelled, Cause::DeadlinePassed, or
// what the connection said; they never hold the request's headers. Connections are kept and used again.
Result<Answer> send(Context const&, Outgoing const&);

std::string percentEncode(std::string_view); // all but letters, digits, "-", "_", "." and "~"
std::string percentDecode(std::string_view); // a broken escape stays as it is

} // namespace zelvik::http
