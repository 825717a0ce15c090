// Authenticated requests to the cloud service.
#pragma once

#include "core/config_file.h"
#include "net/http_client.h"

#include <string>
#include <string_view>

namespace zelvik::cloud {

// Whose account it is. A new token changes neither the user nor what they may see.
struct AccountOwner {
    std::string base;
    std::uint64_t tenant = 0;
    std::uint64_t user = 0;

    bool operator==(AccountOwner const&) const = default;
};

// A snapshot of the signed-in account. Use one for all requests and rows of an operation, so that a concurrent sign-in
// never stores one tenant's documents under another.
struct CloudAccount {
    std::string base;  // without trailing slashes
    std::string token; // empty when signed out
    std::uint64_t tenant = 0;
    std::uint64_t user = 0;

    explicit CloudAccount(Config const& config);
    bool operator==(CloudAccount const&) const = default;
    AccountOwner owner() const { return { base, tenant, user }; }

    // A request to base + path with the bearer token. The caller adds other headers, the body and the timeout. Only a
    // GET follows redirects.
    http::ClientRequest request(std::string method, std::string_view path) const;
};

// The body of a refusal for an error's text, which a model or the log may get: without the request's token, which the
// page of a proxy can repeat, and only the beginning of what isn't JSON.
std::string refusalText(http::ClientRequest const&, std::string body);

// Returns the response body. Any status but 200-299 is an error (Cause::HttpStatus) that includes the body.
Result<std::string> sendToCloud(Context const&, http::ClientRequest const&);

// Requests for documents. With its pictures one can take minutes, so only the silence in between is limited.
Result<std::string> cloudPost(Context const&, CloudAccount const&, std::string_view path, std::string payload);
Result<std::string> cloudGet(Context const&, CloudAccount const&, std::string_view path);

std::string newIdempotencyKey(); // a new one for each write

// Fetches and decodes a record such as a setting or a skill. Errors start with "fetch <what>" or "decode <what>".
template <class Record>
Result<Record> fetchRecord(
    Context const& context, CloudAccount const& account, std::string_view path, std::string const& what)
{
    auto request = account.request("GET", path);
    request.timeout = std::chrono::seconds(20);
    auto const body = TRY(within("fetch " + what, sendToCloud(context, request)));
    return within("decode " + what, json::decode<Record>(body));
}

} // namespace zelvik::cloud
