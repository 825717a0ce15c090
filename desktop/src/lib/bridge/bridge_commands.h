// The commands through which pages reach the bridge. Each waits for the bridge: not to be called on the window's
// thread. A failure's text is for the page as it stands.
#pragma once

#include "base/context.h"
#include "lib/bridge/bridge_config.h"

namespace zelvik {

class BridgeCommands {
public:
    explicit BridgeCommands(BridgePlaces places = BridgePlaces::of_this_program())
        : places_(std::move(places))
    {
    }

    Result<std::uint16_t> bridge_get_port(Context const&) const;

    // These answer what the bridge answers.
    Result<json::Value> bridge_push_auth(Context const&, std::string const& access_token, std::uint32_t tenant_id,
        std::uint32_t user_id, std::optional<std::string> const& api_base) const;
    Result<json::Value> bridge_sync_now(Context const&) const;
    Result<json::Value> bridge_set_remote_access(Context const&, bool enabled) const;
    Result<json::Value> bridge_approve_remote_host(Context const&, std::uint32_t host_id) const;

    // These two only look at files, and answer at once.
    Result<bool> bridge_remote_access_enabled() const;
    Result<std::string> bridge_binary_path() const;

private:
    Result<json::Value> post_signed_in(Context const&, std::string_view path, json::Value const& body) const;

    BridgePlaces const places_;
};

} // namespace zelvik
