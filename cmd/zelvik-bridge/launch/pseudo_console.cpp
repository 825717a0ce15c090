#include "launch/pseudo_console.h"

#include "base/line_splitter.h"
#include "platform/pseudo_terminal.h"

#include <array>
#include <re2/re2.h>

namespace zelvik::launch {

std::string stripANSI(std::string text)
{
    // An operating-system command, a control sequence, a character set selection, or a two-character escape.
    static RE2 const ansiEscape(
        R"(\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)|\x1b\[[0-9;?]*[ -/]*[@-~]|\x1b[()][0-9A-Za-z]|\x1b[@-Z\\-_])",
        RE2::Latin1);
    RE2::GlobalReplace(&text, ansiEscape, "");
    std::erase(text, '\r');
    return text;
}

Result<> spawnInPseudoConsole(
    Context const& context, Command const& command, std::function<void(std::string_view)> const& onLine)
{
    auto const terminal = TRY(PseudoTerminal::start(command, { .columns = 200, .rows = 50 }));
    LineSplitter lines(
        [&](std::string_view line) {
            if (auto const plain = stripANSI(std::string(line)); !plain.empty())
                onLine(plain + "\n");
        },
        [] {}); // a line that is too long is left out

    std::array<char, 64 << 10> buffer;
    Result<std::size_t> count = 0;
    while ((count = terminal->read(buffer.data(), buffer.size(), context)))
        lines.add({ buffer.data(), *count });
    lines.finish();
    TRY(context.check());
    auto const exit = TRY(terminal->wait(context));
    if (!exit.succeeded())
        return fail("{} exited with status {}", command.program, exit.status);
    return {};
}

} // namespace zelvik::launch
