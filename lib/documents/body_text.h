// The body of a wiki document: either a TipTap tree in JSON or plain text.
#pragma once

#include <string>
#include <string_view>

namespace zelvik {

// What the full-text index reads: the texts of a TipTap tree joined by single blanks, or the trimmed plain text.
std::string flattenBodyText(std::string_view body);

// The body with Markdown added at its end. A TipTap document stays one: it gets the Markdown's blocks, and nothing else
// in it changes. Plain text gets the Markdown as it stands, on a line of its own.
std::string appendMarkdown(std::string_view body, std::string_view markdown);

} // namespace zelvik
