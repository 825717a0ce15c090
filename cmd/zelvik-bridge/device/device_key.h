// The device's sealing key pair. Credentials sealed to it can be opened only by this desktop.
#pragma once

#include "base/context.h"
#include "base/log.h"
#include "core/config_file.h"
#include "core/device_state.h"
#include "lib/sealedbox/sealedbox.h"

namespace zelvik::device {

// device.key in the local data folder holds the raw 32-byte private key. An invalid file is never replaced, because
// credentials may still be sealed to the key.
Result<Keypair> LoadOrCreateSealKeypair(Path const& localDataFolder);

// The label of this desktop in the cloud; empty if there is no host name.
std::string bridgeHostName();

// Registers the public key with the cloud, with a 15-second timeout. Does nothing while signed out. Errors are only
// logged, because every start and every sign-in retries.
void registerDeviceKey(Context const&, ConfigStore const&, DeviceState const&, Keypair const*, Log&);

} // namespace zelvik::device
