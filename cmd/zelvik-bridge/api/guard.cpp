#include "api/guard.h"

#include "api/internal_secret.h"
#include "api/origins.h"
#include "base/crypto.h"

namespace zelvik::api {

Guard Guard::localClient()
{
    return { Kind::LocalClient, nullptr };
}

Guard Guard::listedOrigin(http::Handler refuse)
{
    auto check = [refuse = std::move(refuse)](http::Request& request, http::Reply& reply) {
        if (permissionOriginAllowed(request.headers.get("Origin")))
            return true;
        refuse(request, reply);
        return false;
    };
    return { Kind::ListedOrigin, std::move(check) };
}

Guard Guard::internalSecret()
{
    return credential([](http::Request& request, http::Reply& reply) {
        if (request.method != "POST")
            http::writePlainError(reply, 405, "method not allowed");
        else if (!request.headers.get("Origin").empty() || !isInternalSecret(request.headers.get(internalSecretHeader)))
            http::writePlainError(reply, 403, "forbidden");
        return !reply.started();
    });
}

Guard Guard::credential(Check check)
{
    return { Kind::Credential, std::move(check) };
}

bool hasBearerToken(http::Request const& request, std::string_view token)
{
    return !token.empty() && sameRemoteHostAccessToken(request.headers.get("Authorization"), token);
}

bool sameRemoteHostAccessToken(std::string_view authorization, std::string_view token)
{
    auto expected = fmt::format("Bearer {}", token);
    crypto::ScopedWipe const wipe(expected);
    return crypto::equalInConstantTime(authorization, expected);
}

} // namespace zelvik::api
