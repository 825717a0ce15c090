// The file in which `codex exec` leaves its final message, which is the whole answer of a turn.
#pragma once

#include "platform/files.h"

#include <vector>

namespace zelvik::agentcli {

// Deletes the file on destruction.
class CodexLastMessage {
public:
    static Result<CodexLastMessage> create(Path const& folder);

    CodexLastMessage(CodexLastMessage&& other) noexcept
        : path_(std::exchange(other.path_, {}))
    {
    }
    ~CodexLastMessage();

    Path const& path() const { return path_; }

    // Trimmed; empty if Codex has written nothing.
    Result<std::string> readCodexLastMessage() const;

private:
    explicit CodexLastMessage(Path path)
        : path_(std::move(path))
    {
    }

    Path path_;
};

// The path is as Codex sees it.
std::vector<std::string> codexArgsWithOutputLastMessage(std::vector<std::string> arguments, std::string const& path);

} // namespace zelvik::agentcli
