// Signed-in calls to the cloud's builders, and how their refusals are told.
#pragma once

#include "core/config_file.h"
#include "net/http_client.h"

namespace zelvik::builder {

// Any status is an answer. The body is JSON text, or empty.
Result<http::ClientResponse> localBuilderRequest(
    Context const&, ConfigStore const&, std::string method, std::string_view path, std::string body = {});

// What the cloud says went wrong, made safe to show; only the status when it says nothing or failed itself.
Error bridgeAPIProblemError(std::string_view action, http::ClientResponse const&);

} // namespace zelvik::builder
