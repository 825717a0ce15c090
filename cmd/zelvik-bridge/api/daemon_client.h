// The client for callbacks from a stdio bridge to the daemon's /internal/ routes.
#pragma once

#include "core/config_file.h"
#include "net/http_client.h"

namespace zelvik::api {

struct Callback {
    std::string_view path;
    json::Object body;
    bool withInternalSecret = true; // false when the body carries the route's own credential
    Duration timeout = std::chrono::seconds(3);
};

// Posts to the port in the configuration. Fails if there is none, or if another user has taken it. Any HTTP status is a
// response.
Result<http::ClientResponse> postToDaemon(Context const&, ConfigStore const&, Callback const&);

} // namespace zelvik::api
