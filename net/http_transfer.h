// A single request through libcurl, on a pooled connection.
#pragma once

#include "net/curl_address.h"
#include "net/http_client.h"

namespace zelvik::http {

// The parts of a request that a redirect can change.
struct RequestAttempt {
    CurlAddress address;
    std::string method;
    Headers headers;
    std::string_view body;
    BodySource const* bodySource = nullptr;
};

bool isRedirect(ClientResponse const&);

// Does not follow redirects; their body is dropped if the caller will follow them. With a list of addresses it connects
// to one of them, on a connection that is not pooled.
Result<ClientResponse> transfer(Context const&, Curl const&, ClientRequest const&, RequestAttempt const&,
    std::vector<std::string> const& onlyAddresses);

} // namespace zelvik::http
