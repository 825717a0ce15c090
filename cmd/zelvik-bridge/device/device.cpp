#include "device/device.h"

#include "base/log.h"
#include "device/device_key.h"

namespace zelvik::device {

namespace {

template <class Key>
std::optional<Key> optionalKey(Log& log, std::string_view warning, Result<Key> key)
{
    if (key)
        return *std::move(key);
    log("warning: {}: {}", warning, key.error().text());
    return std::nullopt;
}

template <class Key>
Key const* orNull(std::optional<Key> const& key)
{
    return key ? &*key : nullptr;
}

} // namespace

Keys loadKeys(Path const& folder, Log& log)
{
    return {
        .sealing = optionalKey(log, "device sealing key unavailable (OpenRouter CLI key delivery disabled)",
            LoadOrCreateSealKeypair(folder)),
        .remoteHost
        = optionalKey(log, "remote desktop signing identity unavailable", LoadOrCreateRemoteHostIdentity(folder)),
    };
}

Device::Device(ConfigStore& config, DeviceState const& state, Keys const& keys, Tasks& tasks, Log& log)
    : config_(config)
    , state_(state)
    , sealKey_(orNull(keys.sealing))
    , tasks_(tasks)
    , log_(log)
    , deviceRoutes_(state, sealKey_, orNull(keys.remoteHost))
    , remoteHostRoutes_(config, orNull(keys.remoteHost))
{
}

void Device::registerRoutes(api::RouteTable& routes)
{
    deviceRoutes_.registerRoutes(routes);
    remoteHostRoutes_.registerRoutes(routes);
}

void Device::registerWithCloud()
{
    tasks_.start("device registration",
        [this](Context const& context) { registerDeviceKey(context, config_, state_, sealKey_, log_); });
}

} // namespace zelvik::device
