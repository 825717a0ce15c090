/*
 * Turns an element name into its `Tag` by a binary search in a sorted list whose positions equal
 * the enum's values. A name outside the list gets a hashed number from `Tag::Other` upwards, so
 * two uses of the same unknown name still compare equal.
 */
#include "lib/documents/html_tags.h"

#include "base/text.h"

#include <algorithm>
#include <functional>

namespace zelvik::html {

namespace {

// The position is the result, so a new name must go into this list and into `Tag` at the same
// place.
constexpr std::string_view names[] = {
    // clang-format off
    "a", "address", "annotation-xml", "applet", "area", "article", "aside", "audio", "b", "base", "basefont", "bgsound",
    "big", "blockquote", "body", "br", "button", "caption", "center", "code", "col", "colgroup", "dd", "desc",
    "details", "dialog", "dir", "div", "dl", "dt", "em", "embed", "fieldset", "figcaption", "figure", "font", "footer",
    "foreignobject", "form", "frame", "frameset", "h1", "h2", "h3", "h4", "h5", "h6", "head", "header", "hgroup", "hr",
    "html", "i", "iframe", "image", "img", "input", "keygen", "li", "link", "listing", "main", "malignmark", "marquee",
    "math", "menu", "meta", "mglyph", "mi", "mn", "mo", "ms", "mtext", "nav", "nobr", "noembed", "noframes", "noscript",
    "object", "ol", "optgroup", "option", "p", "param", "plaintext", "pre", "rb", "rp", "rt", "rtc", "ruby", "s",
    "script", "search", "section", "select", "small", "source", "span", "strike", "strong", "style", "sub", "summary",
    "sup", "svg", "table", "tbody", "td", "template", "textarea", "tfoot", "th", "thead", "title", "tr", "track", "tt",
    "u", "ul", "var", "video", "wbr", "xmp",
    // clang-format on
};
// These compare the length and the order; the next line samples only two of the pairs.
static_assert(std::size(names) == std::size_t(Tag::Other) && std::ranges::is_sorted(names));
static_assert(names[std::size_t(Tag::H1)] == "h1" && names[std::size_t(Tag::Section)] == "section");

} // namespace

Tag tagNamed(std::string_view name)
{
    auto const lower = text::toLower(name);
    if (auto const* const found = std::ranges::lower_bound(names, lower); found != std::end(names) && *found == lower)
        return Tag(found - names);
    // A hash collision only changes how wrongly nested elements are repaired.
    constexpr auto first = std::size_t(Tag::Other);
    // The remainder keeps the result below `Tag::Last`. The hash depends on the standard library,
    // so these numbers mean nothing outside the running program.
    return Tag(first + std::hash<std::string>()(lower) % (std::size_t(Tag::Last) - first));
}

} // namespace zelvik::html
