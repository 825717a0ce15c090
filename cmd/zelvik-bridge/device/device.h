// This desktop's identity: its keys, their registration with the cloud, and the remote-access switch.
#pragma once

#include "base/tasks.h"
#include "device/device_routes.h"
#include "device/remote_host_routes.h"

#include <optional>

namespace zelvik::device {

// A key that could not be loaded is absent; only the features that need it then fail.
struct Keys {
    std::optional<Keypair> sealing;
    std::optional<RemoteHostIdentity> remoteHost;
};

// Loads or creates both keys, and logs a warning for each that is unavailable.
Keys loadKeys(Path const& localDataFolder, Log&);

class Device {
public:
    Device(ConfigStore& config, DeviceState const& state, Keys const& keys, Tasks& tasks, Log& log);

    void registerRoutes(api::RouteTable&);

    // Registers the sealing key with the cloud, in the background. Called at start and after every sign-in.
    void registerWithCloud();

private:
    ConfigStore& config_;
    DeviceState const& state_;
    Keypair const* const sealKey_;
    Tasks& tasks_;
    Log& log_;
    DeviceRoutes deviceRoutes_;
    RemoteHostRoutes remoteHostRoutes_;
};

} // namespace zelvik::device
