// The routes that return this desktop's install id and public keys.
#pragma once

#include "api/route_table.h"
#include "core/device_state.h"
#include "device/remote_host_identity.h"
#include "lib/sealedbox/sealedbox.h"

namespace zelvik::device {

class DeviceRoutes {
public:
    // A key that couldn't be loaded is null; its route then answers 503.
    DeviceRoutes(DeviceState const& device, Keypair const* sealKey, RemoteHostIdentity const* remoteHost)
        : device_(device)
        , sealKey_(sealKey)
        , remoteHost_(remoteHost)
    {
    }

    void registerRoutes(api::RouteTable&) const;

    void handleDevicePubkey(http::Request&, http::Reply&) const;
    void handleRemoteHostIdentity(http::Request&, http::Reply&) const;

private:
    DeviceState const& device_;
    Keypair const* const sealKey_;
    RemoteHostIdentity const* const remoteHost_;
};

} // namespace zelvik::device
