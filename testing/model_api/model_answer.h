// What a scripted model answers, independent of the protocol.
#pragma once

#include "base/json.h"
#include "platform/files.h"

#include <variant>

namespace zelvik::testing {

struct CommandCall {
    std::string command;
    // Codex runs commands in a sandbox, unasked, until the model wants to leave it. The other tools ignore this.
    bool outsideSandbox = false;
};
struct FileCall {
    Path path;
    std::optional<std::string> content; // to write; nothing to read it
};
struct McpCall {
    std::string tool; // without the server's name
    json::Object arguments;
};
using ToolCall = std::variant<CommandCall, FileCall, McpCall>;

struct ModelAnswer {
    std::string text;
    std::optional<ToolCall> call; // after the text
    bool endless = false;         // repeats the text until the tool disconnects
    bool breaksOff = false;       // the connection ends after the text
    int status = 200;             // any other one is sent with the text as its error message
};

inline ModelAnswer say(std::string text)
{
    return { .text = std::move(text) };
}
inline ModelAnswer sayEndlessly(std::string text)
{
    return { .text = std::move(text), .endless = true };
}
inline ModelAnswer sayAndBreakOff(std::string text)
{
    return { .text = std::move(text), .breaksOff = true };
}
inline ModelAnswer failWith(int status, std::string message)
{
    return { .text = std::move(message), .status = status };
}
inline ModelAnswer runCommand(std::string command)
{
    return { .call = CommandCall { std::move(command) } };
}
inline ModelAnswer runCommandOutsideSandbox(std::string command)
{
    return { .call = CommandCall { std::move(command), true } };
}
inline ModelAnswer writeFile(Path path, std::string content)
{
    return { .call = FileCall { std::move(path), std::move(content) } };
}
inline ModelAnswer openFile(Path path)
{
    return { .call = FileCall { std::move(path), {} } };
}
inline ModelAnswer callMcpTool(std::string tool, json::Object arguments)
{
    return { .call = McpCall { std::move(tool), std::move(arguments) } };
}

} // namespace zelvik::testing
