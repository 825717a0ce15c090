#include "device/device_routes.h"

#include "device/device_key.h"

#include <functional>

namespace zelvik::device {

using api::Guard;
using api::Profile;

void DeviceRoutes::registerRoutes(api::RouteTable& routes) const
{
    routes.add({ "/code-agent/device/pubkey", Guard::localClient(), Profile::All,
        std::bind_front(&DeviceRoutes::handleDevicePubkey, this) });
    routes.add({ "/device/pubkey", Guard::localClient(), Profile::Desktop,
        std::bind_front(&DeviceRoutes::handleDevicePubkey, this) });
    routes.add({ "/remote-host/identity", Guard::localClient(), Profile::Desktop,
        std::bind_front(&DeviceRoutes::handleRemoteHostIdentity, this) });
}

void DeviceRoutes::handleDevicePubkey(http::Request&, http::Reply& reply) const
{
    if (!sealKey_)
        return http::writeError(reply, 503, "device sealing key unavailable");
    http::writeJSON(reply, 200,
        json::Object {
            { "install_id", device_.InstallID() },
            { "public_key", sealKey_->PublicBase64() },
            { "host_name", bridgeHostName() },
        });
}

void DeviceRoutes::handleRemoteHostIdentity(http::Request&, http::Reply& reply) const
{
    if (!remoteHost_)
        return http::writeError(reply, 503, "remote desktop identity unavailable");
    http::writeJSON(reply, 200,
        json::Object {
            { "install_id", device_.InstallID() },
            { "signing_public_key", remoteHost_->PublicBase64() },
        });
}

} // namespace zelvik::device
