#include "gateway/model_credential_gateway.h"

#include "base/crypto.h"
#include "base/text.h"
#include "gateway/forwarding.h"
#include "lib/bridgeprotocol/service_hosts.h"
#include "platform/system.h"

namespace zelvik::gateway {

using namespace std::chrono_literals;

namespace {

constexpr std::string_view route = "/internal/model-gateway/";

// The last part of a request's path, behind the route and the provider's name.
struct Target {
    std::string provider;
    std::string_view path;
};

Target targetOf(http::Request const& request)
{
    auto const rest = std::string_view(request.path).substr(route.size());
    auto const slash = std::min(rest.find('/'), rest.size());
    return { text::toLower(text::trim(rest.substr(0, slash))), rest.substr(std::min(slash + 1, rest.size())) };
}

// Whether the path is below the version of the provider's API. Its other paths could make keys or change the account.
// The router has sent paths with "." or ".." away.
bool isInAPI(Target const& target)
{
    std::string_view const root = target.provider == "openrouter" ? "api/v1/" : "v1/";
    return target.path.starts_with(root) && target.path != root;
}

// The token in the Authorization header; empty if it is in x-api-key.
std::string_view bearerToken(http::Headers const& headers)
{
    auto token = headers.get("Authorization");
    if (token.starts_with("Bearer "))
        token.remove_prefix(7);
    return text::trim(token);
}

} // namespace

modelCredentialGateway::ProviderURLs modelProviderURLs()
{
    struct Provider {
        char const* name;
        char const* variable;
        char const* address;
    };
    modelCredentialGateway::ProviderURLs urls;
    for (auto const& [name, variable, address] : std::initializer_list<Provider> {
             { "anthropic", "ZELVIK_GATEWAY_ANTHROPIC_URL", "https://api.anthropic.com" },
             { "openai", "ZELVIK_GATEWAY_OPENAI_URL", "https://api.openai.com" },
             { "openrouter", "ZELVIK_GATEWAY_OPENROUTER_URL", "https://" ZELVIK_OPENROUTER_HOST },
         }) {
        std::string const configured(text::trim(environment(variable)));
        urls[name] = configured.empty() ? address : configured;
    }
    return urls;
}

Result<std::string> modelCredentialGateway::issue(std::string_view runID, std::string_view provider,
    std::string_view credential, Duration lifetime, int requestLimit, std::function<std::string()> readAgain)
{
    modelCredentialGrant grant { std::string(text::trim(runID)), text::toLower(text::trim(provider)),
        std::string(text::trim(credential)), {}, requestLimit, std::move(readAgain) };
    if (grant.RunID.empty() || grant.Credential.empty() || !providerURLs_.contains(grant.Provider))
        return fail("model credential grant requires a run, supported provider, and credential");
    if (lifetime <= 0s || lifetime > 12h)
        return fail("model credential grant expiry is outside the allowed window");
    if (requestLimit < 1 || requestLimit > 4096)
        return fail("model credential grant request limit is outside the allowed range");
    auto token = "zvg_" + TRY(within("create model credential grant", crypto::randomHex(32)));

    auto const now = clock_.steadyNow();
    grant.ExpiresAt = now + lifetime;
    std::lock_guard lock(mu_);
    std::erase_if(grants_, [&](auto const& entry) { return entry.second.ExpiresAt <= now; });
    grants_.insert_or_assign(crypto::sha256Hex(token), std::move(grant));
    return token;
}

std::optional<std::string> modelCredentialGateway::redeem(std::string_view token, std::string_view provider)
{
    auto const key = crypto::sha256Hex(text::trim(token));
    std::unique_lock lock(mu_);
    auto const found = grants_.find(key);
    if (found == grants_.end())
        return {};
    auto& grant = found->second;
    if (grant.ExpiresAt <= clock_.steadyNow() || grant.Remaining <= 0) {
        grants_.erase(found);
        return {};
    }
    if (grant.Provider != provider)
        return {};
    --grant.Remaining;
    auto credential = grant.Credential;
    auto const readAgain = grant.ReadAgain;
    lock.unlock();
    auto renewed = readAgain ? readAgain() : "";
    return renewed.empty() ? credential : renewed;
}

bool modelCredentialGateway::hasEnded(std::string_view token)
{
    std::lock_guard const lock(mu_);
    return !grants_.contains(crypto::sha256Hex(token)); // redeem() removes it when it refuses it
}

void modelCredentialGateway::registerRoutes(api::RouteTable& routes)
{
    routes.add(
        { std::string(route), api::Guard::credential(std::bind_front(&modelCredentialGateway::exchangeGrant, this)),
            api::Profile::All, std::bind_front(&modelCredentialGateway::handleModelCredentialGateway, this) });
}

// Replaces the token with the credential that it stands for. Only Anthropic knows x-api-key, and it refuses some
// credentials there and others in Authorization, so they stay in the header that the tool has used.
bool modelCredentialGateway::exchangeGrant(http::Request& request, http::Reply& reply)
{
    auto const target = targetOf(request);
    if (!providerURLs_.contains(target.provider) || !isInAPI(target)) {
        http::writePlainError(reply, 404, "404 page not found");
        return false;
    }
    auto const bearer = bearerToken(request.headers);
    bool const isKey = bearer.empty();
    auto const credential = redeem(isKey ? request.headers.get("x-api-key") : bearer, target.provider);
    if (!credential) {
        http::writePlainError(reply, 401, "unauthorised model gateway request");
        return false;
    }
    request.headers.remove("Authorization");
    request.headers.remove("x-api-key");
    if (isKey && target.provider == "anthropic")
        request.headers.set("x-api-key", *credential);
    else
        request.headers.set("Authorization", "Bearer " + *credential);
    return true;
}

void modelCredentialGateway::handleModelCredentialGateway(http::Request& request, http::Reply& reply)
{
    auto const target = targetOf(request);
    auto const& base = providerURLs_.find(target.provider)->second;
    forwardRequest(request, reply, fmt::format("{}/{}", text::trimRight(base, "/"), escapePath(target.path)), 15min);
}

} // namespace zelvik::gateway
