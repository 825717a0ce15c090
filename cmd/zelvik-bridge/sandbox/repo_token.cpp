/*
 * Asks the cloud service for a short-lived token and the URL of a project's repository. Missing
 * sign-in data fails before any request is sent; after that, a failed request, a status other than
 * 200, an unreadable body or an empty field each gives an error.
 */
#include "sandbox/repo_token.h"

#include "base/text.h"
#include "cloud/cloud_client.h"

namespace zelvik::sandbox {

Result<RepoToken> fetchRepoToken(
    Context const& context, Config const& config, std::uint64_t projectID, std::uint64_t connectorID)
{
    if (text::isBlank(config.api_base) || text::isBlank(config.access_token))
        return fail("not signed in - open the app and sign in first");
    auto request = cloud::CloudAccount(config).request("POST", "/code-agent/repo-token");
    request.headers.set("Content-Type", "application/json");
    request.body
        = json::encode(json::Value(json::Object { { "ConnectorID", connectorID }, { "ProjectID", projectID } }));
    request.timeout = std::chrono::seconds(30);
    auto const response = TRY(http::send(context, request));
    if (response.status != 200)
        return fail("repo token request failed (HTTP {})", response.status);
    auto const token = json::decode<RepoToken>(response.body);
    if (!token)
        return fail("malformed repo token response");
    // A reply can be well-formed and still have an empty field, so callers may rely on both being
    // filled.
    if (token->Token.empty() || token->RepoURL.empty())
        return fail("the backend returned no usable repo credential");
    return *token;
}

} // namespace zelvik::sandbox
