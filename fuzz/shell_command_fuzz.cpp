#include "fuzz/fuzz.h"
#include "lib/shellsyntax/split_commands.h"

namespace zelvik::fuzz {

void testInput(std::string_view input)
{
    auto const [commands, isComplete, last] = shellsyntax::splitCommands(input);
    require(last < int(commands.size()), "the last command is one of them");
    for (int i = 0; i < int(commands.size()); ++i)
        require(commands[std::size_t(i)].follows < i, "a command follows an earlier one");
    if (!isComplete)
        return;
    for (auto const& command : commands) {
        if (command.source.contains("<<")) // the here-document is not part of it
            continue;
        auto const alone = shellsyntax::splitCommands(command.source);
        require(alone.isComplete && !alone.commands.empty(), "a simple command can be taken apart by itself");
        auto const& again = alone.commands.back();
        requireEqual(again.source, command.source, "it stays the same");
        require(again.words.size() == command.words.size() && again.assignments == command.assignments,
            "it has the same words");
    }
}

} // namespace zelvik::fuzz
