// Signed-in calls to the cloud service.
#pragma once

#include "core/config_file.h"
#include "net/http_client.h"

#include <string>
#include <string_view>

namespace zelvik {

// The account that a piece of work began with. Taken once and used for all its requests and rows, so that a sign-in in
// the middle never files one tenant's documents under another.
struct CloudAccount {
    std::string base;  // without slashes at its end
    std::string token; // empty when signed out
    std::uint64_t tenant = 0;
    std::uint64_t user = 0;

    explicit CloudAccount(Config const& config);
};

// One request to base + path with the bearer token. Any status is an answer.
struct CloudRequest {
    std::string method = "GET";
    std::string path;
    std::string body; // JSON; sent with its Content-Type when not empty
    Duration timeout = std::chrono::seconds(30);
    http::Headers headers; // further ones
};

Result<http::Answer> sendToCloud(Context const&, CloudAccount const&, CloudRequest const&);

// POST with an idempotency key of its own. The reply's body; a status of 400 and above is an error "HTTP %d: %s".
Result<std::string> cloudPost(Context const&, CloudAccount const&, std::string const& path, std::string payload);
Result<std::string> cloudGet(Context const&, CloudAccount const&, std::string const& path);

std::string newIdempotencyKey();

} // namespace zelvik
