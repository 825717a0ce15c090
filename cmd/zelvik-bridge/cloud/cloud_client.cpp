#include "cloud/cloud_client.h"

#include "base/crypto.h"
#include "base/text.h"

namespace zelvik::cloud {

CloudAccount::CloudAccount(Config const& config)
    : base(text::trimRight(config.api_base, "/"))
    , token(config.access_token)
    , tenant(config.tenant_id)
    , user(config.user_id)
{
}

http::ClientRequest CloudAccount::request(std::string method, std::string_view path) const
{
    http::ClientRequest request { .method = std::move(method), .url = base + std::string(path) };
    if (request.method != "GET")
        request.redirects = 0; // a redirected write can end in the 200 of a sign-in page, and nothing is saved
    request.headers.set("Authorization", "Bearer " + token);
    return request;
}

std::string refusalText(http::ClientRequest const& request, std::string body)
{
    constexpr std::size_t maxPageSize = 1000;
    constexpr std::size_t minTokenSize = 8; // a shorter text, as in a test of the connection, is in many words
    auto const authorization = request.headers.get("Authorization");
    if (auto const token = authorization.substr(authorization.find(' ') + 1); token.size() >= minTokenSize)
        body = text::replaceAll(std::move(body), token, "***");
    if (body.size() > maxPageSize && !json::decode<json::Raw>(body))
        body.resize(text::firstBytes(body, maxPageSize).size());
    return body;
}

Result<std::string> sendToCloud(Context const& context, http::ClientRequest const& request)
{
    auto response = TRY(http::send(context, request));
    if (response.status < 200 || response.status > 299) {
        auto const text = refusalText(request, std::move(response.body));
        return fail(Error(fmt::format("HTTP {}: {}", response.status, text), Cause::HttpStatus, response.status));
    }
    return std::move(response.body);
}

Result<std::string> cloudPost(
    Context const& context, CloudAccount const& account, std::string_view path, std::string payload)
{
    if (account.token.empty())
        return fail("no access token - sign in via the desktop app or write the token to the config file");
    auto request = account.request("POST", path);
    request.headers.set("Content-Type", "application/json");
    request.headers.set("Idempotency-Key", newIdempotencyKey());
    request.headers.set("X-Zelvik-Tool", "zelvik-bridge");
    request.body = std::move(payload);
    request.maxSilence = std::chrono::seconds(30);
    return sendToCloud(context, request);
}

Result<std::string> cloudGet(Context const& context, CloudAccount const& account, std::string_view path)
{
    if (account.token.empty())
        return fail("no access token");
    auto request = account.request("GET", path);
    request.maxSilence = std::chrono::seconds(15);
    return sendToCloud(context, request);
}

std::string newIdempotencyKey()
{
    auto key = crypto::randomHex(16);
    if (!key)
        return fmt::format("ts-{}", std::chrono::system_clock::now().time_since_epoch() / std::chrono::nanoseconds(1));
    for (std::size_t const hyphen : { 8, 13, 18, 23 })
        key->insert(hyphen, 1, '-');
    return *std::move(key);
}

} // namespace zelvik::cloud
