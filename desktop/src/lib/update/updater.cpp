#include "lib/update/updater.h"

#include "base/crypto.h"
#include "common/app_configuration.h"
#include "common/semantic_version.h"
#include "net/http_head.h"
#include "platform/child_process.h"

#include <atomic>
#include <thread>

namespace zelvik {

namespace {

using namespace std::chrono_literals;

constexpr Duration check_timeout = 30s;
constexpr Duration stall_timeout = 30s;
constexpr std::size_t max_package_size = 2u << 30;

Result<MinisignKey> parse_key(std::string_view base64)
{
    return MinisignKey::parse(TRY(within("public key", crypto::decodeBase64(base64))));
}

http::ClientRequest request_to(std::string_view url)
{
    http::ClientRequest request { .url = std::string(url) };
    request.headers.set("User-Agent", std::string(PRODUCT_NAME));
    request.headers.set("Accept-Encoding", "identity"); // so that Content-Length is the package size
    request.allowUrl = http::httpsOnly;
    return request;
}

Result<> check_status(http::ClientResponse const& response)
{
    if (response.status >= 200 && response.status <= 299)
        return {};
    return fail("HTTP {} {}", response.status, http::reasonPhrase(response.status));
}

Result<> write_and_start(Path const& installer, std::string_view package)
{
    TRY(createFile(installer, package, Access::Private));
    std::error_code failure;
    std::filesystem::permissions(installer, std::filesystem::perms::owner_all, failure);
    if (failure)
        return fail("make {} executable: {}", installer.native(), failure.message());
    TRY(startDetached({ .program = installer }));
    return {};
}

} // namespace

Updater::Updater(http::Fetch fetch, Clock& clock, std::string_view public_key)
    : fetch_(std::move(fetch))
    , clock_(clock)
    , key_(parse_key(public_key))
{
}

Result<std::optional<Release>> Updater::check(Context const& context) const
{
    TRY(key_); // nothing could be installed without a valid key
    auto request = request_to(UPDATE_ENDPOINT);
    request.timeout = check_timeout;
    auto const response = TRY(within("ask for updates", fetch_(context, request)));
    TRY(within("ask for updates", check_status(response)));
    auto release = TRY(within("read the newest release", json::decode<Release>(response.body)));
    auto const newest = TRY(within("read the newest release", SemanticVersion::parse(release.version)));
    if (newest <= TRY(SemanticVersion::parse(SHELL_VERSION)))
        return std::nullopt;
    return release;
}

Result<std::string> Updater::download(
    Context const& context, Release const& release, OnProgress const& on_progress) const
{
    std::string package;
    std::string content_length;
    std::atomic<std::size_t> received = 0;
    auto request = request_to(release.url);
    request.onHeaders = [&](http::ClientResponse const& head) { content_length = head.headers.get("Content-Length"); };
    request.onBody = [&](std::string_view chunk) -> Result<> {
        package += chunk;
        if (package.size() > max_package_size)
            return fail("the package is too large");
        received = package.size();
        on_progress(package.size(), content_length);
        return {};
    };

    // Detect a stalled connection: it reports no error, and the bridge is stopped during the download.
    Cancellation transfer(context);
    std::atomic<bool> stalled = false;
    std::jthread const watchdog([&] {
        std::size_t before = 0;
        while (clock_.sleep(transfer.context(), stall_timeout)) {
            if (received == before) {
                stalled = true;
                transfer.cancel();
            }
            before = received;
        }
    });
    auto const response = fetch_(transfer.context(), request);
    transfer.cancel();
    if (stalled)
        return fail("download the update: nothing more comes");
    TRY(within("download the update", response));
    TRY(within("download the update", check_status(*response)));
    return package;
}

Result<> Updater::install(Release const& release, std::string_view package) const
{
    auto const key = TRY(key_);
    TRY(key.verify(release.signature, package));
    // The installer outlives the shell, so its folder is left to the system's temp cleanup.
    auto const folder = TRY(makeTemporaryFolder("zelvik-update-"));
    auto const started = write_and_start(folder / "install-zelvik", package);
    if (!started)
        (void)removeAll(folder);
    return started;
}

} // namespace zelvik
