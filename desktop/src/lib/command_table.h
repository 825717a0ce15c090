// The two tables that dispatch_command() looks a command up in.
#pragma once

#include "lib/command_arguments.h"
#include "lib/commands.h"

#include <span>

namespace zelvik {

struct PageCommand {
    struct Call {
        CommandTargets const& shell;
        Context const& context;
        CommandArguments const& arguments;
    };
    using Reply = Result<json::Value>;

    std::string_view name;
    enum class Mode {
        Inline,     // on the UI thread
        Background, // as a task, for commands that may block
    } mode;
    Reply (*run)(Call const&);
    std::string_view exception_prefix = "command failed"; // error prefix if `run` throws
};

std::span<PageCommand const> shell_commands();
// The "plugin:…" commands. The access list decides which of them pages may call.
std::span<PageCommand const> plugin_commands();

} // namespace zelvik
