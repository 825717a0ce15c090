// A page as the tree that browsers make of it, whatever its markup looks like: unclosed, wrongly nested, or hostile.
// Time and memory grow with the page only, at 24 bytes a node, and nothing here recurses. No packaged parser promises
// that: one takes forty times a page's size, and minutes for 300,000 nested tags.
#pragma once

#include "base/result.h"
#include "lib/documents/html_tags.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik::html {

// The number of a node. 0 is the document itself, and means "none" where a link leads nowhere.
using Node = std::uint32_t;

// Holds what can be seen: the body with its elements and texts. Scripting counts as on, so `noscript` holds one text.
// A text may come in pieces: text nodes that follow each other are one.
class Tree {
public:
    // The page must outlive the tree.
    static Result<Tree> parse(std::string_view page);

    Node body() const { return body_; } // the document, when a page of frames has none

    Node parent(Node node) const { return records_[node].parent; }
    Node firstChild(Node node) const { return isText(node) ? 0 : records_[node].child; }
    Node next(Node node) const { return records_[node].link; }

    bool isText(Node node) const { return records_[node].kind >= Kind::Text; }
    Tag tag(Node node) const { return records_[node].tag; } // Other for all but elements

    void appendText(std::string& out, Node) const;
    std::optional<std::string> attribute(Node, std::string_view name) const;

private:
    friend class TreeBuilder;
    enum class Kind : std::uint8_t { Element, Comment, Text, RawText };

    // While the tree grows, links lead backwards: to the last child and to the previous node beside it. That way a node
    // is added or put in front of another without a search.
    struct Record {
        Node link = 0;
        Node parent = 0;
        std::uint32_t child = 0;  // of a text: its length
        std::uint32_t source = 0; // where it begins in the page
        std::uint32_t openAt = 0; // its position among the open elements; 0 when nothing more can be added to it
        Tag tag = Tag::Other;
        Kind kind = Kind::Element;
    };

    explicit Tree(std::string_view page);
    Node add(Kind, Tag, std::string_view source); // an empty source: the page left the tag out
    void append(Node, Node parent);
    void insertBefore(Node, Node sibling);
    void detach(Node);
    void moveChildren(Node from, Node to);
    void turnLinksForward();

    std::string_view page_;
    std::vector<Record> records_;
    Node body_ = 0;
};

} // namespace zelvik::html
