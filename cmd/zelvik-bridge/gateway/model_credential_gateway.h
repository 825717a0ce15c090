// Lends sandboxed coding tools access to the model providers. A tool gets a grant token in place of the user's
// credential, and calls the provider through the route /internal/model-gateway/<provider>/…, which puts the credential
// in.
#pragma once

#include "api/route_table.h"
#include "base/clock.h"

#include <map>
#include <mutex>

namespace zelvik::gateway {

// Thread-safe. Grants live in memory only and end with the process.
class modelCredentialGateway {
public:
    // The base address of each provider, by its name.
    using ProviderURLs = std::map<std::string, std::string, std::less<>>;

    explicit modelCredentialGateway(ProviderURLs providers, Clock const& clock = systemClock())
        : providerURLs_(std::move(providers))
        , clock_(clock)
    {
    }

    // Returns a token that stands for the credential on this provider's route, until the lifetime (12 hours at most) or
    // the number of requests (4096 at most) is used up. `readAgain` is for a credential that its owner renews: it is
    // called for each request, and may return nothing if the last one still holds.
    Result<std::string> issue(std::string_view runID, std::string_view provider, std::string_view credential,
        Duration lifetime, int requestLimit, std::function<std::string()> readAgain = {});

    // Uses up one request. Nothing if the token is not valid for this provider.
    std::optional<std::string> redeem(std::string_view token, std::string_view provider);

    // Whether all that the token was issued for is used up.
    bool hasEnded(std::string_view token);

    void registerRoutes(api::RouteTable&);

private:
    struct modelCredentialGrant {
        std::string RunID;
        std::string Provider;
        std::string Credential;
        SteadyTime ExpiresAt;
        int Remaining = 0;
        std::function<std::string()> ReadAgain;
    };

    bool exchangeGrant(http::Request&, http::Reply&);
    void handleModelCredentialGateway(http::Request&, http::Reply&);

    ProviderURLs const providerURLs_;
    Clock const& clock_;
    std::mutex mu_;                                      // guards grants_
    std::map<std::string, modelCredentialGrant> grants_; // by the SHA-256 of the token
};

// The providers' public addresses, or those in ZELVIK_GATEWAY_ANTHROPIC_URL, ZELVIK_GATEWAY_OPENAI_URL and
// ZELVIK_GATEWAY_OPENROUTER_URL.
modelCredentialGateway::ProviderURLs modelProviderURLs();

} // namespace zelvik::gateway
