#include "lib/bridge/bridge_commands.h"

#include "base/text.h"
#include "common/app_configuration.h"
#include "lib/bridge/loopback_client.h"

namespace zelvik {

Result<std::uint16_t> BridgeCommands::bridge_get_port(Context const& context) const
{
    return resolve_bridge_port(context, paths_.config);
}

Result<json::Value> BridgeCommands::bridge_push_auth(Context const& context, std::string const& access_token,
    std::uint32_t tenant_id, std::uint32_t user_id, std::optional<std::string> const& api_base) const
{
    auto const port = TRY(bridge_get_port(context));
    json::Object body { { "access_token", access_token }, { "tenant_id", tenant_id }, { "user_id", user_id } };
    if (api_base)
        body["api_base"] = *api_base;
    return post_loopback_raw(context, bridge_url(port, "/auth"), body);
}

Result<json::Value> BridgeCommands::bridge_sync_now(Context const& context) const
{
    auto const port = TRY(bridge_get_port(context));
    return post_loopback_raw(context, bridge_url(port, "/sync"), json::Object());
}

Result<> BridgeCommands::sync_to_end(Context const& context) const
{
    auto const port = TRY(bridge_get_port(context));
    auto const response = TRY(send_to_bridge(
        context, { .method = "POST", .url = bridge_url(port, "/sync"), .timeout = std::chrono::hours(1) }));
    if (response.status != 200)
        return fail("HTTP {}: {}", response.status, response.body);
    return {};
}

Result<json::Value> BridgeCommands::bridge_set_remote_access(Context const& context, bool enabled) const
{
    return post_authenticated(context, "/remote-host/access", json::Object { { "enabled", enabled } });
}

Result<json::Value> BridgeCommands::bridge_approve_remote_host(Context const& context, std::uint32_t host_id) const
{
    if (host_id == 0)
        return fail("valid desktop host ID required");
    return post_authenticated(context, "/remote-host/approve", json::Object { { "host_id", host_id } });
}

Result<json::Value> BridgeCommands::post_authenticated(
    Context const& context, std::string_view path, json::Value const& body) const
{
    auto const config = TRY(read_bridge_config(paths_.config));
    std::string const access_token(config.textAt("access_token"));
    if (access_token.empty())
        return fail("desktop bridge is not signed in yet");
    auto const port = TRY(bridge_get_port(context));
    return post_bridge_json(context, bridge_url(port, path), access_token, body);
}

Result<bool> BridgeCommands::bridge_remote_access_enabled() const
{
    auto const config = TRY(read_bridge_config(paths_.config));
    auto const* const enabled = config.find("remote_access_enabled");
    return enabled && enabled->boolean().value_or(false);
}

Result<std::string> BridgeCommands::bridge_binary_path() const
{
    std::vector<std::string> tried;
    if (auto const& folder = paths_.program_folder) {
        for (auto const& candidate : { *folder / BRIDGE_PROGRAM, *folder / "binaries" / BRIDGE_PROGRAM }) {
            std::error_code ignored;
            if (std::filesystem::exists(candidate, ignored))
                return text::toValidUtf8(candidate);
            tried.push_back(text::toValidUtf8(candidate));
        }
    }
    return fail("zelvik-bridge binary not found. Tried: {}. Reinstall the desktop app or report this with your install "
                "layout.",
        text::join(tried, "; "));
}

} // namespace zelvik
