#include "providers/managed_health.h"

#include "base/text.h"
#include "services/airuntime/tool_versions.h"

namespace zelvik::providers {

namespace {

constexpr std::size_t maxVersionSize = 40;

std::string shortVersion(std::string_view version)
{
    return std::string(text::firstBytes(text::trim(version), maxVersionSize));
}

} // namespace

airuntimeprotocol::AdapterHealth managedHealth(
    launch::managedSetupStatus const& status, managedCompatibility const& tested, Time now)
{
    airuntimeprotocol::AdapterHealth health {
        .State = "ready",
        .Version = shortVersion(status.Version),
        .TestedMinimum = tested.Minimum,
        .TestedMaximum = tested.Maximum,
        .UpdateAvailable = shortVersion(status.UpdateAvailable),
        .Late = status.Unanswered,
        .CheckedAt = now,
    };
    auto const notReady = [&](std::string_view state, std::string_view message, std::string_view fallback) {
        health.State = state;
        health.Message = text::firstNonBlank({ message, fallback });
    };
    if (!status.Installed || status.Unanswered)
        notReady("unavailable", status.Message, "Provider CLI is not installed");
    else if (!status.Authenticated)
        notReady("authentication-required", status.Message, "Provider authentication is required");
    else if (!status.Verified)
        notReady("degraded", "", "External executable override is unverified");
    else if (!tested.Minimum.empty() && airuntime::compareManagedVersion(status.Version, tested.Minimum) < 0)
        notReady("degraded", "", "Provider CLI is older than the tested compatibility range");
    return health;
}

} // namespace zelvik::providers
