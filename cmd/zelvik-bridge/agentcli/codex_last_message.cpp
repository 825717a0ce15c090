/*
 * Creates the answer file, adds its path to the arguments and reads the answer back. Keep the
 * object until the answer is read, because the file goes with it.
 */
#include "agentcli/codex_last_message.h"

#include "agentcli/command_lines.h"
#include "base/crypto.h"
#include "base/text.h"

namespace zelvik::agentcli {

Result<CodexLastMessage> CodexLastMessage::create(Path const& folder)
{
    // The random part keeps turns that share the folder from writing to the same file.
    auto const name = fmt::format("{}{}.md", lastMessagePrefix, TRY(crypto::randomHex(8)));
    return CodexLastMessage(TRY(TemporaryPath::createFile(folder / name, "")));
}

Result<std::string> CodexLastMessage::readCodexLastMessage() const
{
    return std::string(text::trim(TRY(readFile(path()))));
}

std::vector<std::string> codexArgsWithOutputLastMessage(std::vector<std::string> arguments, std::string const& path)
{
    if (text::isBlank(path))
        return arguments;
    return insertCLIArgsBeforeSeparator(std::move(arguments), { "--output-last-message", path });
}

} // namespace zelvik::agentcli
