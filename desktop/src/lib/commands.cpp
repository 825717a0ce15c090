#include "lib/commands.h"

#include "lib/command_table.h"
#include "lib/desktop.h"

#include <algorithm>

namespace zelvik {

constexpr std::string_view WINDOW_QUESTION = "plugin:window|";

static Result<std::string> run(
    PageCommand const& command, CommandTargets const& targets, Context const& context, std::string_view arguments)
{
    try {
        return json::encode(TRY(command.run({ targets, context, CommandArguments(command.name, arguments) })));
    } catch (std::exception const& error) { // no thread or no memory to be had; the page still waits for its answer
        return fail("{}: {}", command.breakdown, error.what());
    }
}

void Commands::dispatch_command(Caller const& caller, std::string_view name, std::string arguments, Answer answer)
{
    if (auto const allowed = check_access(caller, name); !allowed)
        return answer(fail(allowed.error()));
    if (name.starts_with(WINDOW_QUESTION)) {
        auto const question = name.substr(WINDOW_QUESTION.size());
        return answer(json::encode(targets_.desktop.window_state(caller.window, question)));
    }

    auto const table = name.starts_with("plugin:") ? plugin_commands() : shell_commands();
    auto const command = std::ranges::find(table, name, &PageCommand::name);
    if (command == table.end())
        return answer(fail("Command {} not found", name));
    if (command->when == PageCommand::When::AtOnce)
        return answer(run(*command, targets_, Context::background(), arguments));

    auto work = [this, command = &*command, arguments = std::move(arguments), answer](
                    Context const& context) { answer(run(*command, targets_, context, arguments)); };
    if (!tasks_.start(std::string(name), std::move(work)))
        answer(fail("Zelvik is closing"));
}

} // namespace zelvik
