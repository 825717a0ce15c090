#include "opencode/tool_progress.h"

#include "base/text.h"

namespace zelvik::opencode {

std::string ToolProgress::progressFromPart(json::Value const& part)
{
    auto const id = part.textAt("id");
    auto const* state = part.find("state");
    auto const status = state ? state->textAt("status") : std::string_view();
    if (part.textAt("type") != "tool" || id.empty() || status.empty() || status == "pending")
        return {};
    if (!seen_.insert(fmt::format("{}:{}", id, status)).second)
        return {};

    auto const* input = state->find("input");
    auto const label = toolProgressLabel(part.textAt("tool"), state->textAt("title"), input ? *input : json::Value());
    if (status == "running")
        return fmt::format("\n> {}\n", label);
    if (status == "completed")
        return fmt::format("  (done: {})\n", label);
    return status == "error" ? fmt::format("  (failed: {})\n", label) : "";
}

std::string toolProgressLabel(std::string_view tool, std::string_view title, json::Value const& input)
{
    auto const value = [&](std::string_view key) { return text::trim(input.textAt(key)); };
    auto const name = text::toLower(tool);
    if (name == "bash" && !value("command").empty())
        return fmt::format("run: {}", text::firstLine(value("command")));

    auto path = value("filePath");
    if (path.empty() && name != "read")
        path = value("path");
    if (text::isOneOf(name, { "edit", "patch", "write", "multiedit", "read" }) && !path.empty()) {
        path = text::trimRight(path, "/\\");
        auto const file = path.substr(path.find_last_of("/\\") + 1); // npos + 1 is 0
        return fmt::format("{}: {}", name == "read" ? "read" : tool, file);
    }

    if (!title.empty())
        return fmt::format("{}: {}", tool, text::firstLine(title));
    return tool.empty() ? "working" : std::string(tool);
}

} // namespace zelvik::opencode
