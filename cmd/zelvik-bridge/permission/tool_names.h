// The names under which coding tools ask for permission. They are compared without regard to case.
#pragma once

#include "base/text.h"

#include <algorithm>

namespace zelvik::permission {

inline constexpr std::string_view readOnlyTools[] = { "Read", "Glob", "Grep", "LS", "NotebookRead" };
inline constexpr std::string_view editTools[] = { "Write", "Edit", "MultiEdit", "NotebookEdit" };

// Each also with the prefix that coding tools give the tools of the MCP server "zelvik".
inline constexpr std::string_view videoAutoAllowTools[] = { "video_search_documents",
    "mcp__zelvik__video_search_documents", "video_link_script", "mcp__zelvik__video_link_script", "video_draft_script",
    "mcp__zelvik__video_draft_script", "video_transcribe", "mcp__zelvik__video_transcribe" };

bool isAmongTools(std::string_view name, auto const& names)
{
    return std::ranges::any_of(names, [&](auto const& each) { return text::equalsIgnoringCase(name, each); });
}

} // namespace zelvik::permission
