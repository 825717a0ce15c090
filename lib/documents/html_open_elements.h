// The elements that a parser is in, the innermost last. "Is there a `p` around here?" is asked for nearly every tag,
// and is answered without a walk: a page may nest hundreds of thousands of elements.
#pragma once

#include "lib/documents/html_tags.h"

#include <vector>

namespace zelvik::html {

// Elements of SVG and MathML have their own tags here: an `a` of a drawing is no link to close.
constexpr Tag foreign(Tag tag)
{
    return Tag(std::uint16_t(tag) | 0x8000);
}
constexpr bool isForeign(Tag tag)
{
    return std::uint16_t(tag) & 0x8000;
}

constexpr TagSet headings { Tag::H1, Tag::H2, Tag::H3, Tag::H4, Tag::H5, Tag::H6 };
constexpr TagSet tableBodies { Tag::Tbody, Tag::Tfoot, Tag::Thead };
constexpr TagSet tableCells { Tag::Td, Tag::Th };
constexpr TagSet tableParts = tableBodies | tableCells | TagSet { Tag::Caption, Tag::Col, Tag::Colgroup, Tag::Tr };

// The end tag of a block looks for its element no further than these.
constexpr TagSet scopeLimits { Tag::Applet, Tag::Caption, Tag::Html, Tag::Marquee, Tag::Object, Tag::Table, Tag::Td,
    Tag::Th };
// Any other end tag, like `</span>`, no further than any block.
constexpr TagSet blocks = scopeLimits | headings | tableParts
    | TagSet { Tag::Address, Tag::Article, Tag::Aside, Tag::Blockquote, Tag::Body, Tag::Button, Tag::Center, Tag::Dd,
          Tag::Details, Tag::Dialog, Tag::Dir, Tag::Div, Tag::Dl, Tag::Dt, Tag::Fieldset, Tag::Figcaption, Tag::Figure,
          Tag::Footer, Tag::Form, Tag::Header, Tag::Hgroup, Tag::Li, Tag::Listing, Tag::Main, Tag::Menu, Tag::Nav,
          Tag::Ol, Tag::P, Tag::Plaintext, Tag::Pre, Tag::Search, Tag::Section, Tag::Select, Tag::Summary, Tag::Ul };

// How the content of an element is read.
enum class Mode : std::uint8_t { BeforeBody, Frames, Flow, Table, Columns };

struct OpenElement {
    std::uint32_t node = 0;
    std::uint32_t below = 0; // the position of the next element further out with this tag
    Tag tag = Tag::Other;
    Mode mode = Mode::BeforeBody;
};

class OpenElements {
public:
    using Position = std::uint32_t; // counts from 1 at the outermost element, so that 0 is "nowhere"

    void push(std::uint32_t node, Tag);
    OpenElement pop();

    OpenElement const& top() const { return elements_.back(); }
    OpenElement const& at(Position position) const { return elements_[position - 1]; }
    Position size() const { return static_cast<Position>(elements_.size()); }

    // The innermost one.
    Position find(Tag tag) const { return innermost_[std::size_t(tag)]; }
    Position find(TagSet const&) const;
    // The innermost element that gives a drawing or a formula back to ordinary content.
    Position findForeignPoint() const;

    // The innermost one, when none of the limits stands further in.
    template <class Wanted>
    Position findInScope(Wanted const& wanted, TagSet const& limits = scopeLimits) const
    {
        auto const position = find(wanted);
        return position != 0 && isInScope(position, limits) ? position : 0;
    }
    bool isInScope(Position position, TagSet const& limits = scopeLimits) const
    {
        return position >= find(limits) && position >= findForeignPoint();
    }

private:
    std::vector<OpenElement> elements_;
    std::vector<Position> innermost_ = std::vector<Position>(0x10000); // by tag
};

} // namespace zelvik::html
