#include "lib/web/search_results.h"

#include "base/percent.h"
#include "base/text.h"
#include "lib/documents/html_tree.h"
#include "lib/web/url.h"

#include <algorithm>

namespace zelvik {

namespace {

using html::Node;
using html::Tree;

// The first node after this node's subtree, inside `within`; 0 if there is none.
Node nextAfterSubtree(Tree const& tree, Node node, Node within)
{
    while (node != within && !tree.next(node))
        node = tree.parent(node);
    return node == within ? 0 : tree.next(node);
}

// The next node in document order.
Node nextInDocument(Tree const& tree, Node node, Node within)
{
    auto const child = tree.firstChild(node);
    return child ? child : nextAfterSubtree(tree, node, within);
}

bool nodeHasClass(Tree const& tree, Node node, std::string_view name)
{
    auto classes = tree.attribute(node, "class").value_or("");
    std::ranges::replace_if(
        classes, [](unsigned char c) { return std::isspace(c) != 0; }, ' ');
    return std::ranges::count(text::split(classes, ' '), name) > 0;
}

std::string nodeText(Tree const& tree, Node element)
{
    std::string text;
    for (auto node = nextInDocument(tree, element, element); node; node = nextInDocument(tree, node, element)) {
        if (tree.isText(node))
            tree.appendText(text, node);
    }
    return text;
}

// Escapes the characters that a URL must not contain; existing escapes are kept.
std::string escapeInvalidCharacters(std::string_view address)
{
    std::string escaped;
    for (char const c : address) {
        bool const fits = c > ' ' && c < 0x7F && std::string_view("\"<>\\^`{|}").find(c) == std::string_view::npos;
        escaped += fits ? std::string(1, c) : text::percentEncode({ &c, 1 });
    }
    return escaped;
}

} // namespace

Result<std::vector<SearchResult>> extractDDGResults(std::string_view page, std::size_t limit)
{
    auto const tree = TRY(Tree::parse(page));
    std::vector<SearchResult> results;
    for (Node node = tree.body(), next = 0; node && results.size() < limit; node = next) {
        next = nextInDocument(tree, node, tree.body());
        if (tree.tag(node) != html::Tag::A || !nodeHasClass(tree, node, "result__a"))
            continue;
        auto address = unwrapDDGRedirect(tree.attribute(node, "href").value_or(""));
        if (address.empty())
            continue;
        std::string title(text::trim(nodeText(tree, node)));
        if (title.empty())
            next = nextAfterSubtree(tree, node, tree.body()); // nested links have no title either
        else
            results.push_back({ std::move(title), std::move(address) });
    }
    return results;
}

std::string unwrapDDGRedirect(std::string link)
{
    if (link.starts_with("//"))
        link.insert(0, "https:");
    auto const url = URL::parse(link);
    if (!url)
        return {};
    if (url->path.find("/l/") != std::string::npos) {
        if (auto target = url->queryValue("uddg"); !target.empty())
            return target;
    }
    if (url->scheme != "http" && url->scheme != "https")
        return {};
    return url->scheme + escapeInvalidCharacters(std::string_view(link).substr(url->scheme.size()));
}

} // namespace zelvik
