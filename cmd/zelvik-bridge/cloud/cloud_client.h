// Signed-in calls to the cloud service.
#pragma once

#include "core/config_file.h"
#include "net/http_client.h"

#include <string>
#include <string_view>

namespace zelvik::cloud {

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
    http::ClientRequest request(std::string method, std::string_view path) const;
};

// The reply's body. A status of 400 and above is an error that carries it (Cause::HttpStatus).
Result<std::string> sendToCloud(Context const&, http::ClientRequest const&);

// Calls for documents.
Result<std::string> cloudPost(Context const&, CloudAccount const&, std::string_view path, std::string payload);
Result<std::string> cloudGet(Context const&, CloudAccount const&, std::string_view path);

std::string newIdempotencyKey(); // a new one for each write

// Calls for what the cloud keeps about itself: settings, skills. The failure begins with "fetch" or "decode" and what
// was fetched.
template <class Record>
Result<Record> fetchRecord(
    Context const& context, CloudAccount const& account, std::string_view path, std::string const& what)
{
    auto outgoing = account.request("GET", path);
    outgoing.timeout = std::chrono::seconds(20);
    auto const body = TRY(within("fetch " + what, sendToCloud(context, outgoing)));
    return within("decode " + what, json::decode<Record>(body));
}

} // namespace zelvik::cloud
