/*
 * Parses a page into a tree, walks its body and writes Markdown into a `MarkdownBuffer`. `render`
 * calls `openElement` before an element's children and `closeElement` after them; whatever the
 * first pushes or counts up, the second must undo. The top of `scopes_` decides how a node is
 * treated: as normal content, as part of a table or as part of a row. `lists_` holds the open
 * lists of all scopes, and each scope knows how many of them to ignore.
 */
#include "lib/documents/html_to_markdown.h"

#include "base/text.h"
#include "lib/documents/html_tree.h"
#include "lib/documents/markdown_buffer.h"

#include <algorithm>

namespace zelvik {

namespace {

using html::Node;
using html::TagSet;
using enum html::Tag;

// Skipped together with their content. Title is here too because one can also occur in the body.
constexpr TagSet invisible { Title, Head, Meta, Link, Script, Style, Form, Input, Button, Iframe, Audio, Video };
constexpr TagSet cells { Td, Th };

// Elements that are converted by putting a prefix and a suffix around their content.
struct Marks {
    TagSet tags;
    std::string_view before;
    std::string_view after;
    // Asks for a block boundary before the prefix.
    bool isBlock = false;
};

// Br and Hr have their whole output in the prefix, so closing them adds nothing.
constexpr Marks marks[] = {
    { { H1 }, "# ", "\n\n", true },
    { { H2 }, "## ", "\n\n", true },
    { { H3 }, "### ", "\n\n", true },
    { { H4 }, "#### ", "\n\n", true },
    { { H5 }, "##### ", "\n\n", true },
    { { H6 }, "###### ", "\n\n", true },
    { { P }, "", "\n\n", true },
    { { Br }, "\n", "" },
    { { Hr }, "---\n\n", "", true },
    { { B, Strong }, "**", "**" },
    { { I, Em }, "*", "*" },
};

Marks const* marksOf(html::Tag tag)
{
    for (auto const& candidate : marks) {
        if (candidate.tags.has(tag))
            return &candidate;
    }
    return nullptr;
}

// Replaces each run of white space with one space.
void collapseInlineWhitespace(std::string& text)
{
    constexpr std::string_view noBreakSpace = "\u00a0";
    std::size_t end = 0;
    bool isInSpace = false;
    for (std::size_t at = 0; at < text.size(); ++at) {
        char c = text[at];
        if (c == noBreakSpace[0] && at + 1 < text.size() && text[at + 1] == noBreakSpace[1]) {
            c = ' ';
            ++at;
        }
        bool const isSpace = c == ' ' || c == '\t' || c == '\n' || c == '\r';
        if (!isSpace || !isInSpace)
            text[end++] = isSpace ? ' ' : c;
        isInSpace = isSpace;
    }
    text.resize(end);
}

// Traverses the tree without recursion.
class HtmlWriter {
public:
    HtmlWriter(html::Tree const& tree, std::size_t pageSize)
        : tree_(tree)
        , out_(2 * pageSize + 65536)
    {
    }

    void render(Node body);
    std::string take() { return out_.take(); }

private:
    // Flow is normal content, also within a cell. Table is inside a table but outside its rows,
    // Row inside a row but outside its cells; text in these two is dropped.
    enum class Place { Flow, Table, Row };

    // The state of an open quote, table, row or cell.
    struct Scope {
        // Closing this node pops the scope; the outermost scope has 0, which is no node.
        Node element = 0;
        Place place = Place::Flow;
        std::uint32_t firstList = 0;  // outer lists are ignored
        // Starts at 0 in a new scope, so white space in a quote or cell is collapsed even within
        // an outer `pre`.
        std::uint32_t insidePre = 0;  // how many `pre` elements are open
        std::uint32_t outerIndex = 0; // of the list around a quote
        std::uint32_t columns = 0;
        std::uint32_t written = 0; // rows of a table, cells of a row
    };

    struct List {
        bool isOrdered;
        // The last number given to an item; the first item gets 1.
        std::uint32_t index = 0;
    };

    Node renderText(Node);
    bool openElement(Node); // false if its children are skipped
    void closeElement(Node);
    bool openTablePart(Node);
    void closeScope();
    void renderImage(Node);
    void startList(bool isOrdered);
    void startListItem();
    std::uint32_t listDepth() const { return countLists() - scopes_.back().firstList; }
    std::uint32_t countLists() const { return static_cast<std::uint32_t>(lists_.size()); }
    std::uint32_t countColumns(Node table) const;
    std::uint32_t countCells(Node row) const;

    html::Tree const& tree_;
    MarkdownBuffer out_;
    // The initial Flow scope is never popped, so `back()` is always valid.
    std::vector<Scope> scopes_ = { {} };
    std::vector<List> lists_;
};

// The body itself is neither opened nor closed. An element for which `openElement` returns false
// gets no `closeElement` either.
void HtmlWriter::render(Node body)
{
    for (auto node = tree_.firstChild(body); node != 0;) {
        if (tree_.isText(node)) {
            node = renderText(node);
        } else if (openElement(node)) {
            if (auto const child = tree_.firstChild(node); child != 0) {
                node = child;
                continue;
            }
            closeElement(node);
        }
        // After a last child, climbs and closes each finished parent, stopping below the body.
        while (tree_.next(node) == 0 && tree_.parent(node) != body) {
            node = tree_.parent(node);
            closeElement(node);
        }
        node = tree_.next(node);
    }
}

// Writes a run of adjacent text nodes and returns the last one.
Node HtmlWriter::renderText(Node node)
{
    std::string text;
    tree_.appendText(text, node);
    // Joining the run first lets white space collapse across nodes: "a " and " b" give "a b".
    for (auto next = tree_.next(node); next != 0 && tree_.isText(next); next = tree_.next(next)) {
        tree_.appendText(text, next);
        node = next;
    }
    auto const& scope = scopes_.back();
    if (scope.place != Place::Flow)
        return node;
    if (scope.insidePre == 0)
        collapseInlineWhitespace(text);
    out_.write(text);
    return node;
}

bool HtmlWriter::openElement(Node node)
{
    auto const tag = tree_.tag(node);
    if (scopes_.back().place != Place::Flow)
        return openTablePart(node);
    if (invisible.has(tag))
        return false;
    if (auto const* const form = marksOf(tag)) {
        if (form->isBlock)
            out_.writeBlockBoundary();
        out_.write(form->before);
        return true;
    }
    switch (tag) {
    case Code:
        // Within a fenced block the backticks would show up as text.
        if (scopes_.back().insidePre == 0)
            out_.write("`");
        return true;
    case Pre:
        out_.writeBlockBoundary();
        out_.write("```\n");
        ++scopes_.back().insidePre;
        return true;
    case A:
        // `closeElement` repeats this test, so the brackets stay paired; a link without a target
        // is written as plain text.
        if (!tree_.attribute(node, "href").value_or("").empty())
            out_.write("[");
        return true;
    case Img:
        renderImage(node);
        return false;
    case Ol:
    case Ul:
        startList(tag == Ol);
        return true;
    case Li:
        startListItem();
        return true;
    case Blockquote:
        out_.openQuote();
        // List items inside a quote don't advance the numbering of the outer list.
        scopes_.push_back({ .element = node,
            .firstList = scopes_.back().firstList,
            .outerIndex = lists_.empty() ? 0 : lists_.back().index });
        return true;
    case Table:
        out_.writeBlockBoundary();
        // Counted in advance because the line under the first row and the padding of short rows
        // need the widest row.
        scopes_.push_back({ .element = node, .place = Place::Table, .columns = countColumns(node) });
        return true;
    default:
        return true;
    }
}

void HtmlWriter::closeElement(Node node)
{
    // Tested before the place, since a table's or row's own scope isn't Flow.
    if (scopes_.back().element == node)
        return closeScope();
    if (scopes_.back().place != Place::Flow)
        return;
    auto const tag = tree_.tag(node);
    if (auto const* const form = marksOf(tag))
        return out_.write(form->after);
    switch (tag) {
    case Code:
        if (scopes_.back().insidePre == 0)
            out_.write("`");
        return;
    case Pre:
        --scopes_.back().insidePre;
        // The closing fence must begin a line, whether or not the content ended with one.
        out_.endLine();
        return out_.write("```\n\n");
    case A:
        if (auto const target = tree_.attribute(node, "href").value_or(""); !target.empty())
            out_.write("](" + target + ")");
        return;
    case Ol:
    case Ul:
        lists_.pop_back();
        // Only the outermost list adds an empty line; a nested one runs on into the next item.
        if (listDepth() == 0)
            out_.write("\n");
        return;
    case Li:
        return listDepth() == 0 ? out_.write("\n") : out_.endLine();
    default:
        return;
    }
}

void HtmlWriter::renderImage(Node node)
{
    auto const source = tree_.attribute(node, "src").value_or("");
    // Without a source nothing is written, not even the description.
    if (source.empty())
        return;
    auto const description = tree_.attribute(node, "alt").value_or("");
    out_.write("![" + (description.empty() ? "image" : description) + "](" + source + ")");
}

// ---- Lists

void HtmlWriter::startList(bool isOrdered)
{
    if (listDepth() == 0)
        out_.writeBlockBoundary();
    lists_.push_back({ isOrdered });
}

void HtmlWriter::startListItem()
{
    // An item outside any list gets no marker. This also keeps `listDepth() - 1` below from
    // wrapping around.
    if (listDepth() == 0)
        return;
    out_.endLine();
    out_.writeRepeated("  ", listDepth() - 1);
    auto& list = lists_.back();
    out_.write(list.isOrdered ? fmt::format("{}. ", ++list.index) : "- ");
}

// ---- Tables

// Rows of a nested table belong to the enclosing cell.
std::uint32_t HtmlWriter::countColumns(Node table) const
{
    std::uint32_t columns = 0;
    for (auto node = tree_.firstChild(table); node != 0;) {
        if (tree_.tag(node) == Tr) {
            columns = std::max(columns, countCells(node));
        } else if (auto const child = tree_.firstChild(node); child != 0) {
            node = child;
            continue;
        }
        while (tree_.next(node) == 0 && tree_.parent(node) != table)
            node = tree_.parent(node);
        node = tree_.next(node);
    }
    return columns;
}

std::uint32_t HtmlWriter::countCells(Node row) const
{
    std::uint32_t count = 0;
    for (auto cell = tree_.firstChild(row); cell != 0; cell = tree_.next(cell))
        count += cells.has(tree_.tag(cell));
    return count;
}

// In a table only its rows count, and in a row only its cells.
bool HtmlWriter::openTablePart(Node node)
{
    // A `push_back` can invalidate this reference, so `written` is updated before it.
    auto& scope = scopes_.back();
    if (scope.place == Place::Table) {
        // Parts such as `tbody` are entered to find their rows; the place stays Table, so a
        // caption's text is dropped.
        if (tree_.tag(node) != Tr)
            return true;
        if (countCells(node) == 0)
            return false;
        out_.write("| ");
        scopes_.push_back({ .element = node, .place = Place::Row, .columns = scope.columns });
        return true;
    }
    if (!cells.has(tree_.tag(node)))
        return false;
    if (scope.written++ > 0)
        out_.write(" | ");
    out_.openCell();
    // Ignoring all lists open so far lets a list inside the cell start without indentation.
    scopes_.push_back({ .element = node, .firstList = countLists() });
    return true;
}

void HtmlWriter::closeScope()
{
    // A copy, as the scope is popped before its values are used.
    auto const scope = scopes_.back();
    scopes_.pop_back();
    switch (tree_.tag(scope.element)) {
    case Blockquote:
        out_.closeQuote();
        if (!lists_.empty())
            lists_.back().index = scope.outerIndex;
        return;
    case Table:
        return out_.write(scope.written > 0 ? "\n" : "");
    case Tr:
        // One cell of two columns gives "| d", then " | " and " |", so "| d |  |". The difference
        // can't be negative, as `countColumns` saw this row too.
        out_.writeRepeated(" | ", scope.columns - scope.written);
        out_.write(" |\n");
        // The row's scope is gone, so the top is the table's. Its first row serves as the header,
        // even if made of `td`.
        if (scopes_.back().written++ == 0) {
            out_.write("|");
            for (std::size_t i = 0; i < scope.columns; ++i)
                out_.write(" --- |");
            out_.write("\n");
        }
        return;
    default:
        return out_.closeCell();
    }
}

} // namespace

Result<std::string> HTMLToMarkdown(std::string_view html)
{
    // A parse error is returned from here. The writer keeps a reference to the tree, which must
    // outlive it.
    auto const tree = TRY(within("parse html", html::Tree::parse(html)));
    HtmlWriter writer(tree, html.size());
    writer.render(tree.body());
    return writer.take();
}

} // namespace zelvik
