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
    enum class When {
        AtOnce, // on the window's thread
        AsTask, // because it may wait: for the bridge, a program, the disk or a person
    } when;
    Reply (*run)(Call const&);
    std::string_view breakdown = "command failed"; // stands before the reason when `run` breaks off without a reply
};

std::span<PageCommand const> shell_commands();
// Those of the windowing layer, "plugin:…". Which of them pages may call is the access list's business.
std::span<PageCommand const> plugin_commands();

} // namespace zelvik
