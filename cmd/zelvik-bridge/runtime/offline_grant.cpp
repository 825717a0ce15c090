#include "runtime/offline_grant.h"

#include "base/text.h"
#include "cloud/remote_host_request.h"
#include "core/shared_file.h"
#include "lib/airuntimeprotocol/failure_code.h"

namespace zelvik::runtime {

using namespace std::chrono_literals;

namespace {

constexpr auto refreshMargin = 2h;
constexpr auto pauseWithoutAnswer = 1min; // each message asks several times
constexpr auto maxClockSkew = 5min;
constexpr auto maxLifetime = 24h + 5min;

Path grantPath(Config const& config)
{
    return Path(config.local_data_dir) / "ai-runtime-offline-grant.json";
}

Result<> saveOfflineRuntimeGrant(Config const& config, cachedOfflineRuntimeGrant const& record)
{
    auto const saved = savePrivately(grantPath(config), json::encode(record));
    if (saved || airuntimeprotocol::failureCodeOf(saved.error().text()) == airuntimeprotocol::FailureCode::diskFull)
        return saved; // callers tell a full disk by the text
    return fail("desktop authorization grant could not be saved");
}

Error fetchFailure(Error const& error)
{
    if (error.is(Cause::HttpStatus) && (error.code() == 401 || error.code() == 403))
        return Error("reconnect to Zelvik to authorize desktop AI execution");
    return error.within("Zelvik could not authorize desktop AI execution");
}

} // namespace

bool validOfflineRuntimeGrant(std::uint64_t tenantId, std::uint64_t userId, std::string_view installId, Time now,
    cachedOfflineRuntimeGrant const& record)
{
    auto const& grant = record.Grant;
    // The lifetime is checked by an addition, because the difference of two arbitrary times can overflow.
    return grant.Version == 1 && grant.TenantID == tenantId && grant.OwnerUserID == userId
        && grant.InstallID == installId && grant.IssuedAt <= now + maxClockSkew && grant.ExpiresAt > now
        && grant.ExpiresAt <= grant.IssuedAt + maxLifetime
        && remotehost::VerifyOfflineRuntimeGrant(record.SigningPublicKey, grant);
}

OfflineGrants::OfflineGrants(std::string_view installId, Clock const& clock, Duration patience)
    : installId_(text::trim(installId))
    , clock_(clock)
    , patience_(patience)
{
}

Result<> OfflineGrants::ensureOfflineRuntimeGrant(
    Context const& context, Config const& config, std::string_view posture) const
{
    if (text::isBlank(config.api_base) || text::isBlank(config.access_token))
        return {};
    if (installId_.empty())
        return fail("desktop authorization identity is unavailable");

    bool const outward = posture == "auto-outward";
    auto const cached = loadOfflineRuntimeGrant(config);
    if (!outward && cached && cached->ExpiresAt > clock_.now() + refreshMargin)
        return {};
    bool const isEnough = cached && (!outward || cached->AllowOutward);
    if (isEnough && clock_.steadyNow() < nextAttempt_.load())
        return {};

    auto const limited = context.withTimeout(isEnough ? patience_ : 6 * patience_);
    auto const fresh = cloud::remoteHostRequest<cachedOfflineRuntimeGrant>(limited, cloud::CloudAccount(config), "POST",
        "/ai-runtime/offline-grant", json::encode(json::Object { { "InstallID", installId_ } }));
    if (limited.deadlineExceeded())
        nextAttempt_ = clock_.steadyNow() + pauseWithoutAnswer;
    if (fresh && isValid(config, *fresh))
        return saveOfflineRuntimeGrant(config, *fresh);

    if (!cached && fresh)
        return fail("Zelvik returned an invalid desktop AI authorization grant");
    if (!cached)
        return fail(fetchFailure(fresh.error()));
    if (outward && !cached->AllowOutward)
        return fail("offline AI authorization does not allow outward effects");
    return {};
}

bool OfflineGrants::isValid(Config const& config, cachedOfflineRuntimeGrant const& record) const
{
    return validOfflineRuntimeGrant(config.tenant_id, config.user_id, installId_, clock_.now(), record);
}

std::optional<remotehost::OfflineRuntimeGrant> OfflineGrants::loadOfflineRuntimeGrant(Config const& config) const
{
    auto const record = json::decode<cachedOfflineRuntimeGrant>(readFile(grantPath(config)).value_or(""));
    if (!record || !isValid(config, *record))
        return std::nullopt;
    return record->Grant;
}

} // namespace zelvik::runtime
