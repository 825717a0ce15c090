#include "chat/tool_calls.h"

#include "base/text.h"

#include <algorithm>

namespace zelvik::chat {

namespace {

Result<json::Object> parseArguments(std::string_view arguments)
{
    arguments = text::trim(arguments);
    return arguments.empty() ? json::Object() : json::decode<json::Object>(arguments);
}

// The result's _meta object as JSON if it has this flag set.
std::string metaIfFlagged(mcp::mcpResult const& result, std::string_view flag)
{
    auto const* const meta = result.find("_meta");
    auto const* const value = meta ? meta->find(flag) : nullptr;
    return value && value->boolean() == true ? json::encode(*meta) : "";
}

} // namespace

ToolOutcome runOneTool(Context const& context, mcp::ToolCatalogue const& tools, llmserver::oaiFunctionCall const& call)
{
    if (call.name.empty())
        return { "error: tool call missing name" };
    auto const arguments = parseArguments(call.arguments);
    if (!arguments)
        return { fmt::format("error: could not parse arguments for {}: {}", call.name, arguments.error().text()) };
    auto const result = tools.invokeTool(context, call.name, *arguments);
    if (!result)
        return { "error: " + result.error().text() };
    return { toolResultText(*result), metaIfFlagged(*result, "editProposal"),
        metaIfFlagged(*result, "generatedArtifact") };
}

std::string toolResultText(mcp::mcpResult const& result)
{
    auto const* const content = result.find("content");
    auto const* const items = content ? content->array() : nullptr;
    if (!items || !std::ranges::all_of(*items, [](auto const& item) { return item.object() != nullptr; }))
        return json::encode(result);
    std::string lines;
    for (auto const& item : *items) {
        if (auto const* const member = item.find("text"); member && member->text())
            lines.append(*member->text()).append("\n");
    }
    return std::string(text::trimRight(lines, "\n"));
}

oaiMessage assistantToolCallMessage(std::string text, std::vector<oaiToolCall> calls)
{
    // llama-server answers 500 if the conversation has arguments that are empty or cut off.
    for (auto& call : calls) {
        if (auto const arguments = parseArguments(call.function.arguments); !arguments || arguments->empty())
            call.function.arguments = "{}";
    }
    return { .role = "assistant", .content = std::move(text), .tool_calls = std::move(calls) };
}

oaiMessage toolResultMessage(oaiToolCall const& call, std::string resultText)
{
    return { .role = "tool", .content = std::move(resultText), .tool_call_id = call.id };
}

bool shortenToolResults(Messages& messages, llmserver::ContextOverflow const& overflow)
{
    constexpr std::int64_t bytesPerToken = 4;
    constexpr std::size_t shortest = 400;
    constexpr std::string_view note = "\n[The rest was left out, because it is too long.]";

    std::vector<std::pair<json::Raw*, oaiMessage>> results;
    for (auto& message : messages) {
        if (auto decoded = json::decode<oaiMessage>(message.text); decoded && decoded->role == "tool")
            results.emplace_back(&message, *std::move(decoded));
    }
    bool hasCut = false;
    auto excess = bytesPerToken * (overflow.promptTokens - overflow.contextTokens * 3 / 4);
    do {
        auto const longest
            = std::ranges::max_element(results, {}, [](auto const& result) { return result.second.content.size(); });
        if (longest == results.end() || longest->second.content.size() < shortest)
            break;
        auto& [message, result] = *longest;
        auto const length = result.content.size();
        result.content = std::string(text::firstBytes(result.content, length / 2 - note.size())).append(note);
        *message = result.raw();
        excess -= static_cast<std::int64_t>(length - result.content.size());
        hasCut = true;
    } while (excess > 0);
    return hasCut;
}

} // namespace zelvik::chat
