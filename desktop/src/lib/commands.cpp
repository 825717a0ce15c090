/*
 * Takes a call through the access check, then answers window queries directly and looks other
 * names up in one of two tables. The command runs at once or as a task, and either way its result
 * or error goes to the callback.
 */
#include "lib/commands.h"

#include "lib/command_table.h"
#include "lib/desktop.h"

#include <algorithm>

namespace zelvik {

constexpr std::string_view WINDOW_QUERY_PREFIX = "plugin:window|";

// The parsed arguments are views into `arguments`, which must last until the result is encoded.
static Result<std::string> run(
    PageCommand const& command, CommandTargets const& targets, Context const& context, std::string_view arguments)
{
    try {
        return json::encode(TRY(command.run({ targets, context, CommandArguments(command.name, arguments) })));
    } catch (std::exception const& error) { // out of threads or memory; the page still needs a response
        return fail("{}: {}", command.exception_prefix, error.what());
    }
}

void Commands::dispatch_command(
    Caller const& caller, std::string_view name, std::string arguments, ResultCallback on_result)
{
    // Comes before the lookup, so a refused caller doesn't learn whether a command exists.
    if (auto const allowed = check_access(caller, name); !allowed)
        return on_result(fail(allowed.error()));
    if (name.starts_with(WINDOW_QUERY_PREFIX)) {
        auto const property = name.substr(WINDOW_QUERY_PREFIX.size());
        return on_result(json::encode(targets_.desktop.window_state(caller.window, property)));
    }

    auto const table = name.starts_with("plugin:") ? plugin_commands() : shell_commands();
    auto const command = std::ranges::find(table, name, &PageCommand::name);
    if (command == table.end())
        return on_result(fail("Command {} not found", name));
    if (command->mode == PageCommand::Mode::Inline)
        return on_result(run(*command, targets_, Context::background(), arguments));

    // The task owns the arguments and takes the name from the table, as `name` is a view that may
    // not outlast this call. The callback is copied because it is still needed if the start is
    // refused.
    auto work = [this, command = &*command, arguments = std::move(arguments), on_result](
                    Context const& context) { on_result(run(*command, targets_, context, arguments)); };
    if (!tasks_.start(std::string(name), std::move(work)))
        on_result(fail("Zelvik is closing"));
}

} // namespace zelvik
