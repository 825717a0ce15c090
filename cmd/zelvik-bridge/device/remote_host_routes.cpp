#include "device/remote_host_routes.h"

#include <functional>

namespace zelvik::device {

namespace {

struct AccessSetting {
    bool Enabled = false;
    static constexpr auto fields = json::fields(json::field("enabled", &AccessSetting::Enabled));
};

struct Approval {
    std::uint64_t HostID = 0;
    static constexpr auto fields = json::fields(json::field("host_id", &Approval::HostID));
};

} // namespace

void RemoteHostRoutes::registerRoutes(api::RouteTable& routes)
{
    auto const accessToken = api::Guard::credential([this](http::Request& request, http::Reply& reply) {
        if (api::hasBearerToken(request, config_.snapshot().access_token))
            return true;
        http::writeError(reply, 401, "desktop bridge authorization required");
        return false;
    });
    routes.add({ "/remote-host/access", accessToken, api::Profile::Desktop,
        std::bind_front(&RemoteHostRoutes::handleRemoteHostAccess, this) });
    routes.add({ "/remote-host/approve", accessToken, api::Profile::Desktop,
        std::bind_front(&RemoteHostRoutes::handleRemoteHostApproval, this) });
    routes.add(api::unavailableRoute("/local-loop/enabled"));
}

void RemoteHostRoutes::handleRemoteHostAccess(http::Request& request, http::Reply& reply)
{
    auto const config = config_.snapshot();
    if (request.method == "GET")
        return http::writeJSON(reply, 200, AccessSetting { config.remote_access_enabled });
    if (request.method != "POST")
        return http::writeError(reply, 405, "GET or POST only");

    auto const setting = http::readJSON<AccessSetting>(request);
    if (!setting)
        return http::writeError(reply, 400, "invalid JSON");
    if (!config_.change([&](Config& changed) { changed.remote_access_enabled = setting->Enabled; }))
        return http::writeError(reply, 500, "could not save remote access setting");
    http::writeJSON(reply, 200, *setting);
}

void RemoteHostRoutes::handleRemoteHostApproval(http::Request& request, http::Reply& reply)
{
    auto const config = config_.snapshot();
    if (!http::requireMethod(request, reply, "POST"))
        return;
    if (!config.remote_access_enabled)
        return http::writeError(reply, 409, "remote access is disabled on this desktop");
    if (auto const approval = http::readJSON<Approval>(request); !approval || approval->HostID == 0)
        return http::writeError(reply, 400, "valid host_id required");
    if (!identity_)
        return http::writeError(reply, 503, "desktop approval identity is unavailable");
    // This bridge cannot load pairings from the cloud, so it cannot approve any.
    http::writeError(reply, 502, "could not load the pending desktop pairing");
}

} // namespace zelvik::device
