// The stack of open elements. Nearly every tag needs a scope check, and a page may nest hundreds of thousands of
// elements, so lookups do not walk the stack.
#pragma once

#include "lib/documents/html_tags.h"

#include <vector>

namespace zelvik::html {

// SVG and MathML elements get separate tags, so that an SVG `a` is not confused with an HTML link.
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

// These limit the search for the element that a block's end tag closes.
constexpr TagSet scopeLimits { Tag::Applet, Tag::Caption, Tag::Html, Tag::Marquee, Tag::Object, Tag::Table, Tag::Td,
    Tag::Th };
// These limit the search for any other end tag, such as `</span>`.
constexpr TagSet blocks = scopeLimits | headings | tableParts
    | TagSet { Tag::Address, Tag::Article, Tag::Aside, Tag::Blockquote, Tag::Body, Tag::Button, Tag::Center, Tag::Dd,
          Tag::Details, Tag::Dialog, Tag::Dir, Tag::Div, Tag::Dl, Tag::Dt, Tag::Fieldset, Tag::Figcaption, Tag::Figure,
          Tag::Footer, Tag::Form, Tag::Header, Tag::Hgroup, Tag::Li, Tag::Listing, Tag::Main, Tag::Menu, Tag::Nav,
          Tag::Ol, Tag::P, Tag::Plaintext, Tag::Pre, Tag::Search, Tag::Section, Tag::Select, Tag::Summary, Tag::Ul };

// The insertion mode inside an element.
enum class Mode : std::uint8_t { BeforeBody, Frames, Flow, Table, Columns };

struct OpenElement {
    std::uint32_t node = 0;
    std::uint32_t below = 0; // the position of the next outer element with this tag
    Tag tag = Tag::Other;
    Mode mode = Mode::BeforeBody;
};

class OpenElements {
public:
    using Position = std::uint32_t; // 1 is the outermost element; 0 means not found

    void push(std::uint32_t node, Tag);
    OpenElement pop();

    OpenElement const& top() const { return elements_.back(); }
    OpenElement const& at(Position position) const { return elements_[position - 1]; }
    Position size() const { return static_cast<Position>(elements_.size()); }

    // The innermost one.
    Position find(Tag tag) const { return innermost_[std::size_t(tag)]; }
    Position find(TagSet const&) const;
    // The innermost integration point: an SVG or MathML element whose content is HTML.
    Position findIntegrationPoint() const;

    // The innermost one, unless one of the limits is nested inside it.
    template <class Wanted>
    Position findInScope(Wanted const& wanted, TagSet const& limits = scopeLimits) const
    {
        auto const position = find(wanted);
        return position != 0 && isInScope(position, limits) ? position : 0;
    }
    bool isInScope(Position position, TagSet const& limits = scopeLimits) const
    {
        return position >= find(limits) && position >= findIntegrationPoint();
    }

private:
    std::vector<OpenElement> elements_;
    std::vector<Position> innermost_ = std::vector<Position>(0x10000); // by tag
};

} // namespace zelvik::html
