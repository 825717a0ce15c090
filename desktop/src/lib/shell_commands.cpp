/*
 * Maps the names of page commands to the functions that run them, each with the mode it runs in. A
 * function reads its arguments from the call, passes them to one of the shell's components or to a
 * dialog helper, and turns the outcome into a JSON reply. TRY leaves the function at the first
 * failure and makes that error the reply, so a command with a bad argument has no effect. The
 * table is constant and holds no state: whatever must last between calls lives in the components
 * that the call's shell refers to.
 */
#include "capture/capture_supervisor.h"
#include "common/app_configuration.h"
#include "lib/bridge/bridge_commands.h"
#include "lib/coding_tools.h"
#include "lib/command_table.h"
#include "lib/deep_link.h"
#include "lib/dialogs.h"
#include "lib/update/update_flow.h"
#include "web_bundle/web_bundles.h"

#include <algorithm>

namespace zelvik {
namespace {

using Call = PageCommand::Call;
using Reply = PageCommand::Reply;
using enum PageCommand::Mode;

// Encodes a record right away and wraps the text as raw JSON, so that it goes into the reply as it
// is instead of being built up again as a tree of values.
template <class Record>
json::Value to_json(Record const& value)
{
    return json::Raw { json::encode(value) };
}

// Takes the text by value so that it can be moved into the reply. A missing text becomes null,
// while an empty one stays an empty string.
json::Value text_or_null(std::optional<std::string> text)
{
    return text ? json::Value(*std::move(text)) : json::Value();
}

// Reduces a dialog's result to one path for commands that pick a single item. A failure is passed
// on as the error, an empty list becomes null, and of several paths only the first is returned.
Reply first_path(Result<std::vector<std::string>> const& paths)
{
    return TRY(paths).empty() ? json::Value() : json::Value(paths->front());
}

// What a page can learn about the shell it runs in. The defaults are filled in whenever an object
// is constructed, so desktop_runtime_info needs nothing but a fresh one.
struct DesktopRuntimeInfo {
    std::string shellVersion { SHELL_VERSION };
    std::uint32_t protocolMinimum = SHELL_PROTOCOL_MINIMUM;
    std::uint32_t protocolMaximum = SHELL_PROTOCOL_MAXIMUM;
    std::uint32_t webBundleManifestSchema = BUNDLE_MANIFEST_SCHEMA;
    std::vector<std::string> nativeCapabilities { std::begin(NATIVE_CAPABILITIES), std::end(NATIVE_CAPABILITIES) };
    bool msixInstall = is_msix_install();
    bool hasUpdateService = HAS_UPDATE_SERVICE;

    // Pairs each JSON key with its member. A new member needs an entry here as well to be part of
    // the reply.
    static constexpr auto fields = json::fields(json::field("shellVersion", &DesktopRuntimeInfo::shellVersion),
        json::field("protocolMinimum", &DesktopRuntimeInfo::protocolMinimum),
        json::field("protocolMaximum", &DesktopRuntimeInfo::protocolMaximum),
        json::field("webBundleManifestSchema", &DesktopRuntimeInfo::webBundleManifestSchema),
        json::field("nativeCapabilities", &DesktopRuntimeInfo::nativeCapabilities),
        json::field("msixInstall", &DesktopRuntimeInfo::msixInstall),
        json::field("hasUpdateService", &DesktopRuntimeInfo::hasUpdateService));
};

// The legacy form that older bundles request.
struct ShellInfo {
    std::string version { SHELL_VERSION };
    // Stays empty unless desktop_shell_info finds a matching entry in NATIVE_CAPABILITIES.
    std::vector<std::string> capabilities;

    static constexpr auto fields = json::fields(
        json::field("version", &ShellInfo::version), json::field("capabilities", &ShellInfo::capabilities));
};

// Makes one command function for each tool from a pointer to a member of CodingTools. Because the
// pointer is a template argument, the result captures nothing and fits in the constant table.
template <auto detect_tool>
Reply detect(Call const& call)
{
    // A page may leave out forceRefresh, which then counts as false. A value of the wrong type is
    // still an error.
    auto const force_refresh = TRY(call.arguments.optional<bool>("forceRefresh"));
    return (call.shell.coding_tools.*detect_tool)(call.context, force_refresh.value_or(false));
}

// The counterpart of detect() for functions that are called without a CodingTools object. They
// share one argument list, so a function with other parameters needs an entry of its own.
template <auto command>
Reply on_installation(Call const& call)
{
    auto const target = TRY(call.arguments.required<std::string>("target"));
    auto const bridge_path = TRY(call.arguments.required<std::string>("bridgePath"));
    // TRY unwraps the result first, so that functions with different result types can all end in a
    // Reply.
    return TRY(command(call.context, target, bridge_path));
}

// Each command reads its arguments in the order written and fails at the first invalid one.
constexpr PageCommand COMMANDS[] = {
    { "bridge_get_port", Background,
        [](Call const& call) -> Reply { return TRY(call.shell.bridge.bridge_get_port(call.context)); } },
    { "bridge_sync_now", Background, [](Call const& call) { return call.shell.bridge.bridge_sync_now(call.context); } },
    { "bridge_push_auth", Background,
        [](Call const& call) -> Reply {
            auto const access_token = TRY(call.arguments.required<std::string>("accessToken"));
            auto const tenant_id = TRY(call.arguments.required<std::uint32_t>("tenantId"));
            auto const user_id = TRY(call.arguments.required<std::uint32_t>("userId"));
            // Handed on as an optional, so the bridge can tell a missing address from an empty
            // one.
            auto const api_base = TRY(call.arguments.optional<std::string>("apiBase"));
            return call.shell.bridge.bridge_push_auth(call.context, access_token, tenant_id, user_id, api_base);
        } },
    { "bridge_set_remote_access", Background,
        [](Call const& call) -> Reply {
            // TRY sits inside the argument list: if the flag is missing or invalid, the function
            // returns before the bridge is called.
            return call.shell.bridge.bridge_set_remote_access(
                call.context, TRY(call.arguments.required<bool>("enabled")));
        } },
    { "bridge_approve_remote_host", Background,
        [](Call const& call) -> Reply {
            return call.shell.bridge.bridge_approve_remote_host(
                call.context, TRY(call.arguments.required<std::uint32_t>("hostId")));
        } },
    { "bridge_remote_access_enabled", Background,
        [](Call const& call) -> Reply { return TRY(call.shell.bridge.bridge_remote_access_enabled()); } },
    { "bridge_binary_path", Background,
        [](Call const& call) -> Reply { return TRY(call.shell.bridge.bridge_binary_path()); } },

    { "claude_detect", Background, detect<&CodingTools::claude_detect> },
    { "codex_detect", Background, detect<&CodingTools::codex_detect> },
    { "claude_wire_up", Background, on_installation<CodingTools::claude_wire_up> },
    { "codex_wire_up", Background, on_installation<CodingTools::codex_wire_up> },
    { "claude_is_wired_up", Background, on_installation<CodingTools::claude_is_wired_up> },
    { "codex_is_wired_up", Background, on_installation<CodingTools::codex_is_wired_up> },

    { "check_for_updates_now", Background,
        [](Call const& call) -> Reply {
            // Has to stay a Background command, because the flow blocks on the network and on the
            // user's answer. Success carries no data and is reported as null.
            TRY(call.shell.updates.check_for_updates_now(call.context));
            return nullptr;
        } },

    { "capture_list_devices", Background,
        [](Call const& call) -> Reply { return to_json(call.shell.capture.list_capture_devices()); },
        "device listing failed" },
    { "capture_start", Background,
        [](Call const& call) -> Reply {
            // Keeps the nested object as JSON text, because read_capture_start_args() does its own
            // parsing. A failure there is reported as an invalid "args", in the same form as other
            // argument errors.
            auto const value_text = TRY(call.arguments.required<json::Raw>("args"));
            auto const args = read_capture_start_args(value_text.text);
            if (!args)
                return call.arguments.invalid_argument("args", args.error().text());
            TRY(call.shell.capture.start_capture_session(call.context, *args));
            return nullptr;
        },
        "capture start failed" },
    { "capture_continue", Background,
        [](Call const& call) -> Reply {
            auto const session = TRY(call.arguments.required<std::string>("sessionId"));
            auto const pin = TRY(call.arguments.required<std::string>("pin"));
            TRY(call.shell.capture.continue_capture_session(call.context, session, pin));
            return nullptr;
        } },
    { "capture_stop", Background,
        [](Call const& call) -> Reply {
            call.shell.capture.stop_capture_session();
            return nullptr;
        },
        "capture stop failed" },
    { "capture_status", Inline,
        [](Call const& call) -> Reply { return to_json(call.shell.capture.capture_status()); } },

    { "desktop_pick_path", Background,
        [](Call const& call) -> Reply {
            // The title is passed on as an optional, without the default text that the other
            // pickers supply.
            auto const kind = TRY(call.arguments.required<std::string>("kind"));
            auto const title = TRY(call.arguments.optional<std::string>("title"));
            auto const filter = TRY(call.arguments.optional<std::string>("filterId"));
            // "gguf" is the one filter known here. After this check, has_value() is the same as
            // "GGUF files only": no filterId gives false, "gguf" gives true, and "pdf" never
            // reaches the dialog.
            if (filter && filter != "gguf")
                return fail("unknown path filter");
            return first_path(pick_path_dialog(call.shell.window, kind, title, filter.has_value()));
        } },
    { "desktop_pick_paths", Background,
        [](Call const& call) -> Reply {
            auto const kind = TRY(call.arguments.required<std::string>("kind"));
            auto const title = TRY(call.arguments.optional<std::string>("title"));
            auto const paths = TRY(pick_path_dialog(call.shell.window, kind, title.value_or("Select media"), false));
            // An empty selection gives an empty array here, where the commands that pick one path
            // give null.
            return json::Array(paths.begin(), paths.end());
        } },
    { "pick_workspace_folder_cmd", Background,
        [](Call const& call) -> Reply {
            auto const title = TRY(call.arguments.optional<std::string>("title"));
            auto const start = TRY(call.arguments.optional<std::string>("start"));
            // The kind is fixed, so a page can't turn this into a file picker. A missing start
            // folder is passed as an empty string.
            return first_path(pick_path_dialog(
                call.shell.window, "folder", title.value_or("Select a project folder"), false, start.value_or("")));
        } },
    { "pick_gguf_file_cmd", Background,
        [](Call const& call) -> Reply {
            auto const title = TRY(call.arguments.optional<std::string>("title"));
            // The final true is the flag that desktop_pick_path sets for the filter "gguf".
            return first_path(
                pick_path_dialog(call.shell.window, "file", title.value_or("Select a GGUF model file"), true));
        } },
    { "save_document_pdf_cmd", Background,
        [](Call const& call) -> Reply {
            auto const suggested_name = TRY(call.arguments.required<std::string>("suggestedName"));
            // Read with required_bytes() because the content is binary and need not be valid text.
            auto const content = TRY(call.arguments.required_bytes("bytes"));
            return TRY(save_pdf_with_dialog(call.shell.window, suggested_name, content));
        } },
    { "save_office_file_cmd", Background,
        [](Call const& call) -> Reply {
            auto const suggested_name = TRY(call.arguments.required<std::string>("suggestedName"));
            auto const content = TRY(call.arguments.required_bytes("bytes"));
            return TRY(save_office_file_with_dialog(call.shell.window, suggested_name, content));
        } },
    { "open_local_folder_cmd", Background,
        [](Call const& call) -> Reply {
            auto const path = TRY(call.arguments.required<std::string>("path"));
            TRY(open_local_folder(call.shell.window, path));
            return nullptr;
        } },
    { "open_bridge_resource", Background,
        [](Call const& call) -> Reply {
            auto const resource_id = TRY(call.arguments.required<std::string>("resourceId"));
            return TRY(open_bridge_resource(call.shell.window, resource_id, call.shell.bridge_config));
        } },
    { "open_diagnostics_folder", Background,
        [](Call const& call) -> Reply {
            // Takes the same path as open_bridge_resource but with a fixed resource, so the page
            // needs no argument.
            return TRY(open_bridge_resource(call.shell.window, "diagnostics", call.shell.bridge_config));
        } },

    { "web_storage_free_bytes", Background,
        [](Call const&) -> Reply {
            std::error_code error;
            // The overload with an error code doesn't throw, which keeps a failure within the
            // Reply. If the folder itself can't be determined, TRY returns that error before the
            // disk is asked.
            auto const disk = std::filesystem::space(TRY(web_storage_dir()), error);
            // On an error, space() sets its numbers to the largest possible value. Without this
            // check a page would take that for an enormous amount of free space.
            if (error || disk.capacity == 0) // some file systems don't know
                return fail("the free space is unknown");
            // This is the space open to an unprivileged process, which can be less than all the
            // free space on the disk.
            return std::uint64_t(disk.available);
        } },

    { "web_bundle_status", Inline,
        [](Call const& call) -> Reply { return to_json(call.shell.web_bundles.web_bundle_status()); } },
    { "web_bundle_check_now", Inline,
        [](Call const& call) -> Reply {
            // The reply is null whatever the check finds. A page learns the state through
            // web_bundle_status.
            call.shell.web_bundles.web_bundle_check_now();
            return nullptr;
        } },
    { "web_bundle_apply_update", Background,
        [](Call const& call) -> Reply {
            TRY(call.shell.web_bundles.web_bundle_apply_update());
            return nullptr;
        } },

    { "desktop_shell_info", Inline,
        [](Call const&) -> Reply {
            ShellInfo info;
            // The old name is derived from the new table, so the two forms can't disagree: without
            // the versioned entry, older bundles get an empty list.
            if (std::ranges::find(NATIVE_CAPABILITIES, "desktop.open-diagnostics-folder.v1")
                != std::end(NATIVE_CAPABILITIES))
                info.capabilities = { "open_diagnostics_folder" };
            return to_json(info);
        } },
    { "desktop_runtime_info", Inline, [](Call const&) -> Reply { return to_json(DesktopRuntimeInfo()); } },
    { "take_pending_deep_link", Inline,
        [](Call const& call) -> Reply { return text_or_null(call.shell.deep_link.take_pending_deep_link()); } },
    { "is_msix_install_cmd", Inline, [](Call const&) -> Reply { return is_msix_install(); } },
};

} // namespace

// The span refers to a constant with static storage, so callers may keep it for as long as the
// program runs.
std::span<PageCommand const> shell_commands()
{
    return COMMANDS;
}

} // namespace zelvik
