/*
 * Hands a builder conversation's identity to a child process as environment entries and reads it
 * back there. localBuilderContextEnv writes the entries and localBuilderContextFromEnv parses
 * them, so the two must agree on the variable names and on the comma-separated id list. Both apply
 * localBuilderContextValid, so a chat without a builder produces no entries, and a process without
 * usable ones gets no context.
 */
#include "toolcontext/tool_context.h"

#include "base/crypto.h"
#include "base/number.h"
#include "base/text.h"
#include "platform/system.h"

#include <algorithm>

namespace zelvik::toolcontext {

// Each feature looks at its own id alone: "site" with site 0 and design system 7 is invalid,
// although one id is set.
bool localBuilderContextValid(std::string_view feature, std::uint64_t siteID, std::uint64_t designSystemID)
{
    return (feature == "site" && siteID != 0) || (feature == "design" && designSystemID != 0);
}

ToolNonce newLocalToolNonce()
{
    // If the random source fails, the empty nonce makes localBuilderContextEnv return no entries.
    return { crypto::randomHex(24).value_or("") };
}

std::vector<std::string> localBuilderContextEnv(ToolNonce const& nonce, codeAgentChatRequest const& request)
{
    if (nonce.text.empty() || !localBuilderContextValid(request.Feature, request.SiteID, request.DesignSystemID))
        return {};
    return {
        "ZELVIK_TOOL_FEATURE=" + request.Feature,
        fmt::format("ZELVIK_CONVERSATION_ID={}", text::trim(request.ConversationID)),
        fmt::format("ZELVIK_TOOL_SITE_ID={}", request.SiteID),
        fmt::format("ZELVIK_TOOL_DESIGN_SYSTEM_ID={}", request.DesignSystemID),
        "ZELVIK_TOOL_NONCE=" + nonce.text,
        "ZELVIK_TOOL_VISUAL_REFERENCE_FILE_IDS=" + encodeLocalToolIDs(request.VisualReferenceFileIDs),
    };
}

std::optional<localBuilderContext> localBuilderContextFromEnv()
{
    auto const trimmed = [](char const* name) { return std::string(text::trim(environment(name))); };
    localBuilderContext context {
        .Feature = trimmed("ZELVIK_TOOL_FEATURE"),
        .ConversationID = trimmed("ZELVIK_CONVERSATION_ID"),
        .Nonce = trimmed("ZELVIK_TOOL_NONCE"),
        .SiteID = parseLocalToolID(environment("ZELVIK_TOOL_SITE_ID")),
        .DesignSystemID = parseLocalToolID(environment("ZELVIK_TOOL_DESIGN_SYSTEM_ID")),
        .VisualReferenceFileIDs = parseLocalToolIDs(environment("ZELVIK_TOOL_VISUAL_REFERENCE_FILE_IDS")),
    };
    // The writer does not check the conversation id, so a blank one is rejected here.
    if (context.ConversationID.empty() || context.Nonce.empty()
        || !localBuilderContextValid(context.Feature, context.SiteID, context.DesignSystemID))
        return std::nullopt;
    return context;
}

std::string encodeLocalToolIDs(std::vector<std::uint64_t> const& ids)
{
    std::vector<std::string> texts;
    for (auto const id : ids) {
        // Zero stands for "no id". Repeats are kept here and dropped by the parser: {0, 5, 5}
        // becomes "5,5".
        if (id != 0)
            texts.push_back(std::to_string(id));
    }
    return text::join(texts, ",");
}

std::vector<std::uint64_t> parseLocalToolIDs(std::string_view list)
{
    std::vector<std::uint64_t> ids;
    for (auto const piece : text::split(list, ',')) {
        auto const id = parseLocalToolID(piece);
        // parseLocalToolID returns 0 for malformed text too, so one test drops both: "7, x,0,7"
        // gives {7}. The order of first appearance is kept.
        if (id != 0 && std::ranges::find(ids, id) == ids.end())
            ids.push_back(id);
    }
    return ids;
}

std::uint64_t parseLocalToolID(std::string_view text)
{
    // The parameter does not hide the namespace, because a name before :: is looked up among
    // namespaces and types only.
    return text::toNumber<std::uint64_t>(text::trim(text)).value_or(0);
}

} // namespace zelvik::toolcontext
