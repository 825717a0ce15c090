// Converts web pages to compact Markdown for an assistant. Keeps headings, paragraphs, emphasis, links, images, lists,
// quotes, code and tables; drops scripts, styles, forms, media and the head; collapses white space like a browser.
#pragma once

#include "base/result.h"

#include <string>
#include <string_view>

namespace zelvik {

// Reads the bytes as UTF-8. The result ends in exactly one line feed and has no other white space around it.
Result<std::string> HTMLToMarkdown(std::string_view html);

} // namespace zelvik
