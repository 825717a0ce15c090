// The body of a wiki document: either a TipTap tree in JSON or plain text.
#pragma once

#include <string>
#include <string_view>

namespace zelvik {

// The text for the full-text index: a TipTap tree's text nodes joined by spaces, or the trimmed plain text.
std::string flattenBodyText(std::string_view body);

// Appends Markdown to a body. A TipTap document gets the converted blocks and is otherwise unchanged. Plain text gets
// the Markdown unchanged, on a line of its own.
std::string appendMarkdown(std::string_view body, std::string_view markdown);

} // namespace zelvik
