#include "services/airuntime/adapters/codex/event_data.h"

#include "base/text.h"
#include "lib/airuntimeprotocol/redaction.h"

#include <algorithm>
#include <filesystem>

namespace zelvik::airuntime::codex {

using namespace airuntimeprotocol;

std::string canonicalToolName(Item const& item)
{
    struct Tool {
        std::string_view itemType;
        std::string_view name;
        bool hasOwnName = false;
    };
    static constexpr Tool tools[] = {
        { "commandExecution", "command" },
        { "fileChange", "file-change" },
        { "imageView", "image-view" },
        { "webSearch", "web-search" },
        { "mcpToolCall", "mcp-tool", true },
        { "collabToolCall", "collaboration", true },
        { "collabAgentToolCall", "collaboration", true },
        { "dynamicToolCall", "dynamic-tool", true },
    };
    auto const* const tool = std::ranges::find(tools, item.type, &Tool::itemType);
    if (tool == std::end(tools))
        return {};
    if (!tool->hasOwnName)
        return std::string(tool->name);
    return text::firstNonBlank({ item.tool, item.type == "mcpToolCall" ? item.server : "", tool->name });
}

ToolEvent toolEvent(Item const& item, std::string name, bool completed)
{
    ToolEvent event {
        .CallID = text::firstNonBlank({ item.id, "unknown" }),
        .Name = std::move(name),
        .Summary = text::firstNonBlank({ item.status, "unknown" }),
    };
    if (item.type == "commandExecution") {
        event.Command = SanitizeApprovalCommand(commandText(item.command));
        event.WorkingDirectory = ApprovalWorkingDirectory(item.cwd);
        if (completed)
            event.Result = sanitizeOutput(item.aggregatedOutput);
    } else if (!item.changes.empty()) {
        event.WorkingDirectory
            = ApprovalWorkingDirectory(std::filesystem::path(item.changes.front().path).parent_path().native());
    }
    return event;
}

std::vector<std::string> changedPaths(Item const& item)
{
    std::vector<std::string> paths;
    for (auto const& change : item.changes) {
        paths.push_back(change.path);
        if (auto const target = change.kind.textAt("move_path"); !target.empty())
            paths.emplace_back(target);
    }
    return paths;
}

std::string commandText(json::Value const& command)
{
    if (auto const* text = command.text())
        return *text;
    std::vector<std::string> words;
    for (auto const& word : command.array() ? *command.array() : json::Array()) {
        if (!word.text())
            return {};
        words.push_back(*word.text());
    }
    return text::join(words, " ");
}

std::string planText(PlanUpdate const& update)
{
    std::vector<std::string> lines;
    if (!update.explanation.empty())
        lines.push_back(sanitizeOutput(update.explanation));
    for (auto const& [step, status] : update.plan)
        lines.push_back(fmt::format("[{}] {}", text::firstNonBlank({ status, "unknown" }), sanitizeOutput(step)));
    return text::join(lines, "\n");
}

UsageEvent usageOf(TokenUsage const& usage)
{
    auto const& occupancy = usage.last.value_or(usage.total);
    return {
        .InputTokens = usage.total.inputTokens,
        .OutputTokens = usage.total.outputTokens,
        .CachedTokens = usage.total.cachedInputTokens,
        .ContextInputTokens = occupancy.inputTokens + occupancy.outputTokens,
        .ContextCachedTokens = occupancy.cachedInputTokens,
        .ContextMaxTokens = usage.modelContextWindow,
    };
}

} // namespace zelvik::airuntime::codex
