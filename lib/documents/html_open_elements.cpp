#include "lib/documents/html_open_elements.h"

#include <algorithm>

namespace zelvik::html {

namespace {

Mode modeInside(Tag tag, Mode around)
{
    switch (tag) {
    case Tag::Body:
    case Tag::Caption:
    case Tag::Td:
    case Tag::Th:
        return Mode::Flow;
    case Tag::Table:
    case Tag::Tbody:
    case Tag::Tfoot:
    case Tag::Thead:
    case Tag::Tr:
        return Mode::Table;
    case Tag::Colgroup:
        return Mode::Columns;
    case Tag::Frameset:
        return Mode::Frames;
    default:
        return around;
    }
}

} // namespace

void OpenElements::push(std::uint32_t node, Tag tag)
{
    auto const mode = modeInside(tag, elements_.empty() ? Mode::BeforeBody : top().mode);
    auto& innermost = innermost_[std::size_t(tag)];
    elements_.push_back({ .node = node, .below = innermost, .tag = tag, .mode = mode });
    innermost = size();
}

OpenElement OpenElements::pop()
{
    auto const element = elements_.back();
    elements_.pop_back();
    innermost_[std::size_t(element.tag)] = element.below;
    return element;
}

OpenElements::Position OpenElements::find(TagSet const& tags) const
{
    Position position = 0;
    tags.each([&](Tag tag) { position = std::max(position, find(tag)); });
    return position;
}

OpenElements::Position OpenElements::findIntegrationPoint() const
{
    using enum Tag;
    if (find(foreign(Svg)) == 0 && find(foreign(Math)) == 0)
        return 0;
    Position position = 0;
    for (auto const tag : { Mi, Mn, Mo, Ms, Mtext, AnnotationXml, Desc, ForeignObject, Title })
        position = std::max(position, find(foreign(tag)));
    return position;
}

} // namespace zelvik::html
