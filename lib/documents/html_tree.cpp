/*
 * Keeps the nodes as records in one vector, which refer to each other by index and to the page by
 * offset. While nodes are added and moved, the links run from the last child backwards.
 * reverseLinks then turns them round once, and only after that do firstChild and next give
 * document order.
 */
#include "lib/documents/html_tree.h"

#include "lib/documents/html_entities.h"
#include "lib/documents/html_scanner.h"

#include <algorithm>
#include <utility>

namespace zelvik::html {

Tree::Tree(std::string_view page)
    : page_(page)
{
    // Untouched capacity uses no physical memory, while growing would copy every node.
    records_.reserve(2 * static_cast<std::size_t>(std::ranges::count(page, '<')) + 16);
    // Index 0 is the document, so it can't be anyone's child or sibling.
    records_.emplace_back();
}

void Tree::appendText(std::string& out, Node node) const
{
    auto const& text = records_[node];
    appendDecoded(out, page_.substr(text.source, text.child), text.kind == Kind::Text ? Decoding::Text : Decoding::Raw);
}

std::optional<std::string> Tree::attribute(Node node, std::string_view name) const
{
    // An implied tag's offset is the end of the page, which leaves an empty view here.
    auto const source = page_.substr(records_[node].source);
    return source.empty() ? std::nullopt : html::attribute(source, name);
}

Node Tree::add(Kind kind, Tag tag, std::string_view source)
{
    auto const start = source.empty() ? page_.size() : static_cast<std::size_t>(source.data() - page_.data());
    auto const length = kind >= Kind::Text ? source.size() : 0;
    records_.push_back({ .child = static_cast<std::uint32_t>(length),
        .source = static_cast<std::uint32_t>(start),
        .tag = tag,
        .kind = kind });
    return static_cast<Node>(records_.size() - 1);
}

void Tree::append(Node node, Node parent)
{
    records_[node].parent = parent;
    records_[node].link = std::exchange(records_[parent].child, node);
}

void Tree::insertBefore(Node node, Node sibling)
{
    records_[node].parent = records_[sibling].parent;
    records_[node].link = std::exchange(records_[sibling].link, node);
}

void Tree::detach(Node node)
{
    // Walks back from the last child, so the node must be in its parent's list.
    auto* link = &records_[records_[node].parent].child;
    while (*link != node)
        link = &records_[*link].link;
    *link = records_[node].link;
}

void Tree::moveChildren(Node from, Node to)
{
    for (auto node = records_[from].child; node != 0; node = records_[node].link)
        records_[node].parent = to;
    // The list of `to` is replaced, so it must be empty before.
    records_[to].child = std::exchange(records_[from].child, 0);
}

void Tree::reverseLinks()
{
    for (auto& element : records_) {
        if (element.kind != Kind::Element)
            continue;
        Node next = 0;
        // Children 1, 2, 3 are linked as 3, 2, 1 before, and `next` ends at 1.
        for (auto node = element.child; node != 0;)
            node = std::exchange(records_[node].link, std::exchange(next, node));
        element.child = next;
    }
}

} // namespace zelvik::html
