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

    // A request to base + path with the bearer token. What else it carries, and how long it may take, is the caller's:
    // the cloud's interfaces differ in that.
    http::Outgoing request(std::string method, std::string_view path) const;
};

// Calls for documents. They give the reply's body; a status of 400 and above is an error that carries it
// (Cause::HttpStatus).
Result<std::string> cloudPost(Context const&, CloudAccount const&, std::string_view path, std::string payload);
Result<std::string> cloudGet(Context const&, CloudAccount const&, std::string_view path);

std::string newIdempotencyKey(); // a new one for each write

} // namespace zelvik
