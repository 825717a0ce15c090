#include "common/app_configuration.h"
#include "common/shell_window.h"
#include "lib/command_table.h"

namespace zelvik {
namespace {

using Call = PageCommand::Call;
using Reply = PageCommand::Reply;
using enum PageCommand::Mode;

// The shell scope lists no programs, so pages can't start any.
Reply reject_program(Call const& call)
{
    auto const program = TRY(call.arguments.required<std::string>("program"));
    return fail("program not allowed on the configured shell scope: {}", program);
}

constexpr PageCommand COMMANDS[] = {
    { "plugin:app|name", Inline, [](Call const&) -> Reply { return PRODUCT_NAME; } },
    { "plugin:app|version", Inline, [](Call const&) -> Reply { return SHELL_VERSION; } },
    { "plugin:app|identifier", Inline, [](Call const&) -> Reply { return APP_IDENTIFIER; } },
    { "plugin:event|emit", Inline,
        [](Call const& call) -> Reply {
            auto const event = TRY(call.arguments.required<std::string>("event"));
            auto const payload = TRY(call.arguments.optional<json::Value>("payload"));
            call.shell.window.emit(event, payload.value_or(nullptr));
            return nullptr;
        } },
    { "plugin:notification|is_permission_granted", Inline, [](Call const&) -> Reply { return true; } },
    { "plugin:notification|request_permission", Inline, [](Call const&) -> Reply { return "granted"; } },
    { "plugin:notification|notify", Inline,
        [](Call const& call) -> Reply {
            auto const title = TRY(call.arguments.required<std::string>("title"));
            auto const body = TRY(call.arguments.optional<std::string>("body"));
            call.shell.window.notify(title, body.value_or(""));
            return nullptr;
        } },
    { "plugin:process|exit", Inline,
        [](Call const& call) -> Reply {
            call.shell.window.exit(TRY(call.arguments.optional<int>("code")).value_or(0));
            return nullptr;
        } },
    { "plugin:process|restart", Inline,
        [](Call const& call) -> Reply {
            call.shell.window.restart();
            return nullptr;
        } },
    { "plugin:shell|execute", Inline, reject_program },
    { "plugin:shell|spawn", Inline, reject_program },
    // No-ops: there is never a spawned process to act on.
    { "plugin:shell|kill", Inline, [](Call const&) -> Reply { return nullptr; } },
    { "plugin:shell|stdin_write", Inline, [](Call const&) -> Reply { return nullptr; } },
    { "plugin:shell|open", Background,
        [](Call const& call) -> Reply {
            auto const url = TRY(call.arguments.required<std::string>("path"));
            if (!may_open_externally(url))
                return fail("only web, mail and telephone addresses can be opened");
            TRY(call.shell.window.open_external(url));
            return nullptr;
        } },
};

} // namespace

std::span<PageCommand const> plugin_commands()
{
    return COMMANDS;
}

} // namespace zelvik
