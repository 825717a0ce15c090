#include "device/device_key.h"

#include "base/crypto.h"
#include "base/log.h"
#include "base/text.h"
#include "net/http_client.h"
#include "platform/system.h"

namespace zelvik::device {

Result<Keypair> LoadOrCreateSealKeypair(Path const& localDataFolder)
{
    auto const path = localDataFolder / "device.key";
    if (isMissing(path)) {
        auto created = TRY(Keypair::Generate()).PrivateBytes();
        crypto::ScopedWipe const wipe(created);
        TRY(createIfMissing(path, created));
    }

    auto privateKey = TRY(within("read device key", readFile(path)));
    crypto::ScopedWipe const wipe(privateKey);
    return Keypair::FromPrivate(privateKey);
}

std::string bridgeHostName()
{
    return hostName();
}

void registerDeviceKey(
    Context const& context, ConfigStore const& store, DeviceState const& device, Keypair const* sealKey, Log& log)
{
    auto const config = store.snapshot();
    auto const base = text::trimRight(config.api_base, "/");
    if (!sealKey || config.access_token.empty() || base.empty())
        return;

    http::ClientRequest request {
        .method = "POST",
        .url = fmt::format("{}/desktop-device/register", base),
        .body = json::encode(json::Object {
            { "InstallID", device.InstallID() },
            { "Label", bridgeHostName() },
            { "PublicKey", sealKey->PublicBase64() },
        }),
        .timeout = std::chrono::seconds(15),
        .bodyLimit = 0, // only the status is needed
        .truncateAtLimit = true,
        .redirects = 0,
    };
    request.headers.set("Authorization", "Bearer " + config.access_token);
    request.headers.set("Content-Type", "application/json");

    auto const response = http::send(context, request);
    if (!response)
        log("device-key register: {}{}", response.error().is(Cause::Syntax) ? "build request: " : "",
            response.error().text());
    else if (response->status != 200)
        log("device-key register: HTTP {}", response->status);
    else
        log("device sealing public key registered with cloud");
}

} // namespace zelvik::device
