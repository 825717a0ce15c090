// Converts Markdown, as assistants write it, to TipTap, the rich-text format of the cloud wiki. It works line by line
// and never fails: unrecognised input becomes plain paragraphs.
#pragma once

#include "base/json.h"

#include <string>
#include <string_view>
#include <vector>

namespace zelvik {

struct TiptapMark {
    std::string Type;
    json::Object Attrs;
    static constexpr auto fields
        = json::fields(json::field("type", &TiptapMark::Type), json::optional("attrs", &TiptapMark::Attrs));
};

struct TiptapNode {
    std::string Type;
    json::Object Attrs;
    std::vector<TiptapNode> Content;
    std::vector<TiptapMark> Marks; // the innermost first
    std::string Text;
    static constexpr auto fields = json::fields(json::field("type", &TiptapNode::Type),
        json::optional("attrs", &TiptapNode::Attrs), json::optional("content", &TiptapNode::Content),
        json::optional("marks", &TiptapNode::Marks), json::optional("text", &TiptapNode::Text));
};

// The JSON text of a `doc` node with at least one block in it.
std::string MarkdownToTiptapJSON(std::string_view markdown);

// Bold, italic, code and links of one piece of text, as `text` nodes.
std::vector<TiptapNode> parseInlineMarkdown(std::string_view text);

// Removes unmatched runs of two or more asterisks.
std::string StripStrayEmphasisMarkers(std::string_view text);

} // namespace zelvik
