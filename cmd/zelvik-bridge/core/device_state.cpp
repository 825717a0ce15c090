#include "core/device_state.h"

#include "base/crypto.h"

namespace zelvik {

static Result<DeviceRecord> readDeviceState(Path const& path)
{
    auto const text = TRY(within("read device state", readFile(path)));
    return within("parse device state", json::decode<DeviceRecord>(text));
}

Result<std::unique_ptr<DeviceState>> LoadDeviceState(Path const& localDataFolder)
{
    auto const path = localDataFolder / "device.json";
    if (isMissing(path)) {
        DeviceRecord const created { .InstallID = TRY(crypto::newUuid()) };
        TRY(within("seed device state", createIfMissing(path, recordText(created))));
    }

    auto record = TRY(readDeviceState(path));
    if (record.InstallID.empty()) {
        auto const lock = TRY(within("backfill install id", lockForCompletion(path)));
        record = TRY(readDeviceState(path));
        if (record.InstallID.empty()) {
            record.InstallID = TRY(crypto::newUuid());
            TRY(within("backfill install id", savePrivately(path, recordText(record))));
        }
    }
    return std::make_unique<DeviceState>(path, std::move(record));
}

DeviceState::DeviceState(Path path, DeviceRecord record)
    : installId_(record.InstallID)
    , record_(std::move(path), std::move(record))
{
}

Result<> DeviceState::SetPreferredBackend(std::string provider, std::string model)
{
    return record_.change([&](DeviceRecord& record) {
        record.PreferredBackendModel = provider.empty() ? std::string() : std::move(model);
        record.PreferredBackendProvider = std::move(provider);
    });
}

Result<> DeviceState::SetDevEnvironment(DevEnvironment environment)
{
    bool const known = environment.Target == "wsl" || environment.Target == "host";
    return record_.change(
        [&](DeviceRecord& record) { record.DevEnv = known ? std::move(environment) : DevEnvironment(); });
}

} // namespace zelvik
