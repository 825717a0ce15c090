#include "fuzz/fuzz.h"
#include "lib/documents/body_text.h"
#include "lib/documents/markdown_to_tiptap.h"

namespace zelvik::fuzz {

namespace {

void checkNodes(TiptapNode const& node)
{
    if (node.Type == "text")
        require(node.Content.empty(), "a text node has no children");
    else
        require(node.Text.empty() && node.Marks.empty(), "only text nodes have text and marks");
    for (auto const& child : node.Content)
        checkNodes(child);
}

} // namespace

void testInput(std::string_view input)
{
    auto const text = MarkdownToTiptapJSON(input);
    auto const document = json::decode<TiptapNode>(text);
    require(document.has_value(), "the result is a TipTap tree");
    require(document->Type == "doc" && !document->Content.empty(), "the result is a document with at least one block");
    checkNodes(*document);

    require(flattenBodyText(appendMarkdown(text, input)).starts_with(flattenBodyText(text)),
        "appending keeps the existing text");
}

} // namespace zelvik::fuzz
