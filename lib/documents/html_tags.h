// Element names as numbers, for fast comparisons and sets.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <initializer_list>
#include <string_view>

namespace zelvik::html {

// The names that the parser or a converter knows, in alphabetical order. Any other name is hashed to a higher number.
enum class Tag : std::uint16_t {
    // clang-format off
    A, Address, AnnotationXml, Applet, Area, Article, Aside, Audio, B, Base, Basefont, Bgsound, Big, Blockquote, Body,
    Br, Button, Caption, Center, Code, Col, Colgroup, Dd, Desc, Details, Dialog, Dir, Div, Dl, Dt, Em, Embed, Fieldset,
    Figcaption, Figure, Font, Footer, ForeignObject, Form, Frame, Frameset, H1, H2, H3, H4, H5, H6, Head, Header,
    Hgroup, Hr, Html, I, Iframe, Image, Img, Input, Keygen, Li, Link, Listing, Main, Malignmark, Marquee, Math, Menu,
    Meta, Mglyph, Mi, Mn, Mo, Ms, Mtext, Nav, Nobr, Noembed, Noframes, Noscript, Object, Ol, Optgroup, Option, P, Param,
    Plaintext, Pre, Rb, Rp, Rt, Rtc, Ruby, S, Script, Search, Section, Select, Small, Source, Span, Strike, Strong,
    Style, Sub, Summary, Sup, Svg, Table, Tbody, Td, Template, Textarea, Tfoot, Th, Thead, Title, Tr, Track, Tt, U, Ul,
    Var, Video, Wbr, Xmp,
    // clang-format on
    Other,
    // Upper bound for hashed names; `tagNamed` stays below it.
    Last = 0x7FFF,
};

Tag tagNamed(std::string_view name); // case-insensitive

// A bit set of known tags: tag n is bit n % 64 of word n / 64. Marquee is 63, the top bit of word
// 0, and Math is 64, the lowest bit of word 1.
class TagSet {
public:
    // Pass known names only: a hashed tag can have a number beyond the last word.
    constexpr TagSet(std::initializer_list<Tag> tags)
    {
        for (auto const tag : tags)
            words_[std::size_t(tag) / 64] |= std::uint64_t(1) << std::size_t(tag) % 64;
    }

    constexpr bool has(Tag tag) const
    {
        // The comparison comes first because a hashed tag would index past the array. Unknown
        // names are thus in no set.
        return tag < Tag::Other && (words_[std::size_t(tag) / 64] >> std::size_t(tag) % 64 & 1);
    }

    // `other` is a copy and collects the union.
    constexpr TagSet operator|(TagSet other) const
    {
        for (std::size_t i = 0; i < words_.size(); ++i)
            other.words_[i] |= words_[i];
        return other;
    }

    constexpr TagSet without(TagSet const& other) const
    {
        auto result = *this;
        for (std::size_t i = 0; i < words_.size(); ++i)
            result.words_[i] &= ~other.words_[i];
        return result;
    }

    // Visits the tags in the order of the enum. `word & (word - 1)` clears the lowest set bit:
    // 1010 gives bit 1, becomes 1000, gives bit 3 and becomes 0.
    template <class Visit>
    void each(Visit visit) const
    {
        for (std::size_t i = 0; i < words_.size(); ++i) {
            for (auto word = words_[i]; word != 0; word &= word - 1)
                visit(Tag(i * 64 + std::size_t(std::countr_zero(word))));
        }
    }

private:
    // Other is 124, so there are 124 / 64 + 1 = 2 words.
    std::array<std::uint64_t, std::size_t(Tag::Other) / 64 + 1> words_ {};
};

} // namespace zelvik::html
