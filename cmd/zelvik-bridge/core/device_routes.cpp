#include "core/device_routes.h"

#include "core/device_key.h"

#include <functional>

namespace zelvik {

void DeviceRoutes::registerDaemonRoutes(http::routeMux& routes) const
{
    routes.handle("/code-agent/device/pubkey", std::bind_front(&DeviceRoutes::handleDevicePubkey, this));
}

void DeviceRoutes::registerDesktopRoutes(http::routeMux& routes) const
{
    routes.handle("/device/pubkey", std::bind_front(&DeviceRoutes::handleDevicePubkey, this));
    routes.handle("/remote-host/identity", std::bind_front(&DeviceRoutes::handleRemoteHostIdentity, this));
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

} // namespace zelvik
