#include "api/daemon_client.h"

#include "api/internal_secret.h"

namespace zelvik::api {

Result<http::ClientResponse> postToDaemon(Context const& context, ConfigStore const& config, Callback const& callback)
{
    auto const port = config.snapshot().bridge_port;
    if (port <= 0)
        return fail("the daemon's port is not known");
    http::ClientRequest request {
        .method = "POST",
        .url = fmt::format("http://127.0.0.1:{}{}", port, callback.path),
        .body = json::encode(callback.body),
        .timeout = callback.timeout,
        .onlyOwnServer = true,
    };
    request.headers.set("Content-Type", "application/json");
    if (callback.withInternalSecret)
        request.headers.set(internalSecretHeader, internalLoopbackSecret());
    return http::send(context, request);
}

} // namespace zelvik::api
