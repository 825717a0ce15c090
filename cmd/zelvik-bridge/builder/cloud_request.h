// Authenticated requests to the cloud's builders, and the errors for their failure responses.
#pragma once

#include "core/config_file.h"
#include "net/http_client.h"

namespace zelvik::builder {

// Returns the response for any HTTP status. The body is JSON text, or empty.
Result<http::ClientResponse> localBuilderRequest(
    Context const&, ConfigStore const&, std::string method, std::string_view path, std::string body = {});

// An error with the cloud's sanitised message; with only the status if there is no message or the status is 5xx.
Error bridgeAPIProblemError(std::string_view action, http::ClientResponse const&);

} // namespace zelvik::builder
