// The file in which `codex exec` leaves its final message, which is the whole answer of a turn.
#pragma once

#include "platform/temporary_path.h"

#include <vector>

namespace zelvik::agentcli {

inline constexpr std::string_view lastMessagePrefix = "codex-last-message-";

// Deletes the file on destruction.
class CodexLastMessage {
public:
    static Result<CodexLastMessage> create(Path const& folder);

    Path const& path() const { return file_.path(); }

    // Trimmed; empty if Codex has written nothing.
    Result<std::string> readCodexLastMessage() const;

private:
    explicit CodexLastMessage(TemporaryPath file)
        : file_(std::move(file))
    {
    }

    TemporaryPath file_;
};

// The path is as Codex sees it.
std::vector<std::string> codexArgsWithOutputLastMessage(std::vector<std::string> arguments, std::string const& path);

} // namespace zelvik::agentcli
