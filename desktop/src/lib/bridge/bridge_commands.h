// The commands through which pages call the bridge. They block: don't call them on the UI thread. Error texts are
// returned to the page unchanged.
#pragma once

#include "base/context.h"
#include "lib/bridge/bridge_config.h"

namespace zelvik {

class BridgeCommands {
public:
    explicit BridgeCommands(BridgePaths paths = BridgePaths::for_current_process())
        : paths_(std::move(paths))
    {
    }

    Result<std::uint16_t> bridge_get_port(Context const&) const;

    // These return the bridge's JSON response.
    Result<json::Value> bridge_push_auth(Context const&, std::string const& access_token, std::uint32_t tenant_id,
        std::uint32_t user_id, std::optional<std::string> const& api_base) const;
    Result<json::Value> bridge_sync_now(Context const&) const;
    // Waits for a sync of any length, and fails if it could not get everything.
    Result<> sync_to_end(Context const&) const;
    Result<json::Value> bridge_set_remote_access(Context const&, bool enabled) const;
    Result<json::Value> bridge_approve_remote_host(Context const&, std::uint32_t host_id) const;

    // These only access the file system.
    Result<bool> bridge_remote_access_enabled() const;
    Result<std::string> bridge_binary_path() const;

private:
    Result<json::Value> post_authenticated(Context const&, std::string_view path, json::Value const& body) const;

    BridgePaths const paths_;
};

} // namespace zelvik
