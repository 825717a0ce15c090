// The key pair that others seal credentials to, so that only this desktop can open them.
#pragma once

#include "base/context.h"
#include "base/log.h"
#include "core/config_file.h"
#include "core/device_state.h"
#include "lib/sealedbox/sealedbox.h"

namespace zelvik::device {

// device.key in the local data folder: the 32 bytes of the private key as they are. An unusable file is never replaced,
// because credentials may still be sealed to it.
Result<Keypair> LoadOrCreateSealKeypair(Path const& localDataFolder);

// As the cloud shows this desktop to its user; empty when it has no name.
std::string bridgeHostName();

// Tells the cloud this desktop's public key, in at most 15 seconds. Does nothing while signed out; what went wrong is
// only logged, since every start and every sign-in tries again.
void registerDeviceKey(Context const&, ConfigStore const&, DeviceState const&, Keypair const*, Log&);

} // namespace zelvik::device
