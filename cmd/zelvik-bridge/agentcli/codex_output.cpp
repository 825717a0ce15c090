#include "agentcli/codex_output.h"

#include "base/json.h"
#include "base/text.h"

#include <algorithm>

namespace zelvik::agentcli {
namespace {

struct Item {
    std::string type;
    std::string name;
    std::string tool;

    static constexpr auto fields = json::fields(
        json::field("type", &Item::type), json::field("name", &Item::name), json::field("tool", &Item::tool));
};

struct Line {
    std::string type;
    std::string thread_id;
    Item item;

    static constexpr auto fields = json::fields(
        json::field("type", &Line::type), json::field("thread_id", &Line::thread_id), json::field("item", &Line::item));
};

std::string_view progressOf(Item const& item)
{
    auto const name = text::toLower(item.name + " " + item.tool);
    auto const mentions = [&](std::initializer_list<std::string_view> words) {
        return std::ranges::any_of(words, [&](auto word) { return name.contains(word); });
    };
    if (mentions({ "snapshot" }))
        return "Saving a restore point...";
    if (mentions({ "create", "update", "apply" }))
        return "Applying the requested change...";
    if (mentions({ "get", "list", "search", "read" }))
        return "Inspecting the relevant Zelvik content...";
    if (item.type == "command_execution")
        return "Using local tools...";
    if (item.type == "mcp_tool_call")
        return "Using Zelvik tools...";
    return {};
}

} // namespace

std::string codexSessionIDFromJSONLine(std::string_view text)
{
    auto const line = json::decode<Line>(text);
    return line && line->type == "thread.started" && text::isUUID(line->thread_id) ? line->thread_id : "";
}

std::string_view codexProgressFromJSONLine(std::string_view text)
{
    auto const line = json::decode<Line>(text);
    if (!line)
        return {};
    if (line->type == "item.started")
        return progressOf(line->item);
    if (line->type == "turn.started")
        return "Reviewing the request and current context...";
    if (line->type == "turn.completed")
        return "Verifying the result...";
    return {};
}

} // namespace zelvik::agentcli
