/*
 * Keeps a list of NAME=value entries, looks up single values in it and passes the whole list on to
 * the commands it builds.
 */
#include "services/codingtools/environment.h"

#include "base/text.h"
#include "platform/system.h"

#include <algorithm>

namespace zelvik::codingtools {

Environment::Environment(std::vector<std::string> entries)
    : entries_(std::move(entries))
{
}

Environment Environment::ofThisProcess()
{
    return Environment(environmentEntries());
}

std::string Environment::value(std::string_view name) const
{
    // The check for '=' right after the name keeps PATH from matching an entry such as
    // PATHEXT=.EXE.
    auto const isNamed
        = [&](std::string_view entry) { return entry.starts_with(name) && entry.substr(name.size()).starts_with('='); };
    // Searches from the back: of A=1 and a later A=2 it finds A=2.
    auto const entry = std::find_if(entries_.rbegin(), entries_.rend(), isNamed);
    if (entry == entries_.rend())
        return {};
    // Only the returned value is trimmed; a command still gets the entry with its blanks.
    return std::string(text::trim(std::string_view(*entry).substr(name.size() + 1)));
}

std::optional<Path> Environment::findProgram(std::string_view name) const
{
    return zelvik::findProgram(name, value("PATH"));
}

Command Environment::command(
    std::string program, std::vector<std::string> arguments, std::vector<std::string> const& additions) const
{
    Command command { .program = std::move(program),
        .arguments = std::move(arguments),
        .environment = entries_,
        .inheritEnvironment = false };
    // Placed behind the copied entries, so that an addition is the last one for its name.
    command.environment.insert(command.environment.end(), additions.begin(), additions.end());
    return command;
}

} // namespace zelvik::codingtools
