// Parses a page into the tree that a browser would build, also from unclosed, wrongly nested or hostile markup. Time
// and memory are linear in the page size (24 bytes per node), and nothing recurses. Packaged parsers don't guarantee
// that: one takes forty times the page size, and minutes for 300,000 nested tags.
#pragma once

#include "base/result.h"
#include "lib/documents/html_tags.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik::html {

// A node's index. 0 is the document, and also means "no node" in a link.
using Node = std::uint32_t;

// Holds the body with its elements and text. Scripting counts as enabled, so `noscript` contains only text. Adjacent
// text nodes form one text.
class Tree {
public:
    // The page must outlive the tree.
    static Result<Tree> parse(std::string_view page);

    Node body() const { return body_; } // the document for a frameset page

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

    // During parsing the links point backwards, to the last child and the previous sibling, so that appending and
    // inserting take constant time.
    struct Record {
        Node link = 0;
        Node parent = 0;
        std::uint32_t child = 0;  // for a text node: its length
        std::uint32_t source = 0; // offset in the page
        std::uint32_t openAt = 0; // position in the stack of open elements; 0 once it is closed
        Tag tag = Tag::Other;
        Kind kind = Kind::Element;
    };

    explicit Tree(std::string_view page);
    Node add(Kind, Tag, std::string_view source); // an empty source means an implied tag
    void append(Node, Node parent);
    void insertBefore(Node, Node sibling);
    void detach(Node);
    void moveChildren(Node from, Node to);
    void reverseLinks();

    std::string_view page_;
    std::vector<Record> records_;
    Node body_ = 0;
};

} // namespace zelvik::html
