#include "base/text.h"
#include "fuzz/fuzz.h"
#include "lib/documents/html_to_markdown.h"

namespace zelvik::fuzz {

void testInput(std::string_view input)
{
    auto const markdown = HTMLToMarkdown(input);
    if (!markdown)
        return;
    requireEqual(*markdown, std::string(text::trim(*markdown)) + '\n', "the result is trimmed and ends in a line feed");
    if (text::isValidUtf8(input))
        require(text::isValidUtf8(*markdown), "valid UTF-8 stays valid");
}

} // namespace zelvik::fuzz
