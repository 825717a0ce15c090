// One request and its answer through libcurl, on a connection that is kept for the next.
#pragma once

#include "net/curl_address.h"
#include "net/http_client.h"

namespace zelvik::http {

// What changes from one redirect to the next.
struct Step {
    CurlAddress address;
    std::string method;
    Headers headers;
    std::string_view body;
};

// The answer sends the client elsewhere.
bool leadsOn(ClientResponse const&);

// Follows nothing: a redirect is an answer, without its body when the call follows redirects. With a list of addresses
// it connects to one of them, and shares its connection with nobody.
Result<ClientResponse> transfer(
    Context const&, Curl const&, ClientRequest const&, Step const&, std::vector<std::string> const& onlyAddresses);

} // namespace zelvik::http
