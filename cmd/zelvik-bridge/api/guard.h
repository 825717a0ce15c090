// Who may call a route. Every route names a guard, which runs after the gate (gate.h) and before the handler.
#pragma once

#include "net/http.h"

namespace zelvik::api {

class Guard {
public:
    enum class Kind { LocalClient, ListedOrigin, Credential };

    // Returns true to let the request pass. Otherwise it has written the error response.
    using Check = std::function<bool(http::Request&, http::Reply&)>;

    // Any request that passed the gate: a page with a listed origin, or a local program that sends no origin.
    static Guard localClient();

    // Pages with a listed origin only. The given handler answers all other requests.
    static Guard listedOrigin(http::Handler refuse);

    // POST requests of the bridge's own child processes, which send the internal secret.
    static Guard internalSecret();

    // A credential that the route's feature checks: a token, a nonce, a pin.
    static Guard credential(Check);

    Kind kind() const { return kind_; }
    bool allows(http::Request& request, http::Reply& reply) const { return !check_ || check_(request, reply); }

private:
    Guard(Kind kind, Check check)
        : kind_(kind)
        , check_(std::move(check))
    {
    }

    Kind kind_;
    Check check_;
};

// Whether the Authorization header is "Bearer " and this token, compared in constant time. An empty token never
// matches.
bool hasBearerToken(http::Request const&, std::string_view token);

bool sameRemoteHostAccessToken(std::string_view authorization, std::string_view token);

} // namespace zelvik::api
