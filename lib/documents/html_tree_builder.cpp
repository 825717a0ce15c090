/*
 * Turns the scanner's tokens into nodes of the tree, repairing the nesting as it goes. Each token
 * is routed by the number of open templates, then by its kind, by whether it belongs to SVG or
 * MathML, and by the mode of the innermost open element. Three structures must stay in step: the
 * tree, the stack of open elements and the list of formatting elements. A record's `openAt`
 * mirrors its place on the stack, so elements of the tree are pushed and popped through the
 * methods at the end, not on the stack directly. The links are reversed once after the last token.
 */
#include "lib/documents/html_tree_builder.h"

#include "base/text.h"

#include <algorithm>
#include <limits>
#include <ranges>
#include <utility>

namespace zelvik::html {

namespace {

using enum Tag;

constexpr std::string_view whiteSpace = " \t\r\n\f";

// Before the body, these tags don't begin it and leave no node.
constexpr TagSet headElements { Base, Basefont, Bgsound, Link, Meta, Noframes, Noscript, Script, Style, Template,
    Title };
// The scanner reads the content of these in one piece, so tags inside them never arrive as tokens.
constexpr TagSet textElements { Iframe, Noembed, Noframes, Noscript, Script, Style, Textarea, Title };
constexpr TagSet formats { A, B, Big, Code, Em, Font, I, Nobr, S, Small, Strike, Strong, Tt, U };
constexpr TagSet tableFrame = tableBodies | TagSet { Table, Tr }; // may only contain table parts
// A paragraph around a button isn't closed by blocks inside the button.
constexpr TagSet paragraphLimits = scopeLimits | TagSet { Button };
// The search for an open item passes through these three, so in `<li><div><li>` the second item
// closes the first.
constexpr TagSet itemLimits = blocks.without({ Address, Div, P });
constexpr TagSet impliedEndTags { Dd, Dt, Li, Optgroup, Option, P, Rb, Rp, Rt, Rtc };

// Font is missing here because it depends on the attributes, see readForeignStartTag.
constexpr TagSet endForeignContent { B, Big, Blockquote, Body, Br, Center, Code, Dd, Div, Dl, Dt, Em, Embed, H1, H2, H3,
    H4, H5, H6, Head, Hr, I, Img, Li, Listing, Menu, Meta, Nobr, Ol, P, Pre, Ruby, S, Small, Span, Strong, Strike, Sub,
    Sup, Table, Tt, U, Ul, Var };

bool isBlank(std::string_view text)
{
    return text.find_first_not_of(whiteSpace) == std::string_view::npos;
}

bool hasHtmlEncoding(Token const& annotation)
{
    auto const encoding = text::toLower(attribute(annotation.source, "encoding").value_or(""));
    return encoding == "text/html" || encoding == "application/xhtml+xml";
}

} // namespace

Result<Tree> Tree::parse(std::string_view page)
{
    // Offsets and lengths are stored in 32 bits. The limit is 2,147,483,647 bytes.
    if (page.size() > std::numeric_limits<std::uint32_t>::max() / 2)
        return fail("the page is too large");
    Tree tree(page);
    TreeBuilder(tree).run();
    return tree;
}

TreeBuilder::TreeBuilder(Tree& tree)
    : tree_(tree)
    , scanner_(tree.page_)
    , copyBudget_(4 * tree.page_.size() + 65536)
{
    // The document stands in for the `html` element. It is pushed directly, so its `openAt` stays
    // 0, and positionOf(0) reports "not open" for a missing node such as an unset `form_`.
    open_.push(0, Html);
}

void TreeBuilder::run()
{
    for (;;) {
        // Asked anew for each token, since the previous one may have entered or left foreign
        // content.
        auto const token = scanner_.next(isInForeignContent());
        if (token.kind == Token::Kind::End)
            break;
        // Comes before all other cases, so that nothing inside a template reaches the tree or the
        // stack.
        if (templates_ > 0)
            readInTemplate(token);
        else if (token.kind == Token::Kind::Text)
            readText(token);
        else if (token.kind == Token::Kind::StartTag)
            readStartTag(token);
        else if (token.kind == Token::Kind::EndTag)
            readEndTag(token);
        else if (token.kind == Token::Kind::Doctype)
            allowsTablesInParagraphs_ = false;
        else
            addComment(token);
    }
    tree_.reverseLinks();
}

// ---- Tokens

void TreeBuilder::openBody()
{
    // Has no source, even if the page has a `body` tag, so the body never has attributes.
    tree_.body_ = tree_.add(Kind::Element, Body, {});
    tree_.append(tree_.body_, 0);
    push(tree_.body_, Body);
}

void TreeBuilder::readText(Token const& token)
{
    if (readsAsForeign(token))
        return insertText(token);
    auto text = token;
    switch (open_.top().mode) {
    case Mode::BeforeBody:
        // White space before the body is dropped: " \n Hi" begins the body with "Hi". The minimum
        // covers text that is blank throughout, which must not open the body.
        text.source.remove_prefix(std::min(text.source.find_first_not_of(whiteSpace), text.source.size()));
        if (text.source.empty())
            return;
        openBody();
        break;
    case Mode::Frames: // keeps only white space, collapsed to one character
        text.source = text.source.substr(std::min(text.source.find_first_of(whiteSpace), text.source.size()), 1);
        return insertText(text);
    case Mode::Columns:
        if (isBlank(text.source))
            return;
        // Other text ends the column group. The table is then on top, and attach moves the text
        // before it.
        pop();
        break;
    case Mode::Table:
        // Blank text directly between table parts is dropped. Other text goes on, so in
        // `<table>x<tr>` the x ends up before the table.
        if (isBlank(text.source) && tableFrame.has(open_.top().tag))
            return;
        break;
    case Mode::Flow:
        break;
    }
    // Must come first, so that the text lands inside the reopened copies.
    reopenFormats();
    insertText(text);
}

void TreeBuilder::readStartTag(Token const& token)
{
    auto const tag = token.tag;
    // If this ends the foreign content, the same tag continues below as HTML.
    if (readsAsForeign(token) && readForeignStartTag(token))
        return;
    if (open_.top().mode == Mode::BeforeBody) {
        if (tag == Html || tag == Head)
            return;
        // Becomes a child of the document without openBody, so `body_` stays 0.
        if (tag == Frameset)
            return open(token);
        if (headElements.has(tag) && !(tag == Noscript && headEnded_)) {
            templates_ += tag == Template;
            // Reads past the text and drops it. Otherwise markup inside a script or title would
            // begin the body.
            if (textElements.has(tag))
                scanner_.textOf(tag);
            return;
        }
        openBody();
    }
    if (open_.top().mode == Mode::Frames) {
        // Inner framesets are inserted but not opened, so their frames become children of the
        // outer one.
        if (tag == Noframes)
            addTextElement(token);
        else if (tag == Frame || tag == Frameset)
            insert(token);
        return;
    }
    if (tableParts.has(tag)) {
        // Without an open table the tag is dropped, but its content is still read.
        if (open_.find(Table) != 0)
            openTablePart(token);
        return;
    }
    // Must precede the next check, which needs the mode of the element around the column group.
    if (open_.top().mode == Mode::Columns && tag != Template)
        pop();
    if (open_.top().mode != Mode::Table || !readTableStartTag(token))
        readFlowStartTag(token);
}

void TreeBuilder::readEndTag(Token const& token)
{
    if (readsAsForeign(token) && readForeignEndTag(token))
        return;
    if (open_.top().mode == Mode::BeforeBody) {
        // Only matters until the body begins: a `noscript` after `</head>` is content, one before
        // it is skipped.
        headEnded_ = headEnded_ || token.tag == Head || token.tag == Body || token.tag == Html;
        if (token.tag != Br)
            return;
        openBody();
    }
    // Closes nothing, so the frameset stays open to the end of the page.
    if (open_.top().mode == Mode::Frames)
        return addComment(token);
    if (tableParts.has(token.tag) || token.tag == Table) {
        // A part that lies further out than the innermost table belongs to an outer table and
        // stays open. If neither is found, both positions are 0 and nothing is closed.
        if (auto const position = open_.find(token.tag); position >= open_.find(Table))
            close(position);
        return;
    }
    if (open_.top().mode == Mode::Columns)
        pop();
    readFlowEndTag(token.tag);
}

// A template's content is invisible, so only look for its end.
void TreeBuilder::readInTemplate(Token const& token)
{
    // Nested templates are counted, so only the outermost end tag returns to normal reading. The
    // text of scripts and the like is skipped as a whole, so that a `</template>` inside it
    // doesn't count.
    if (token.tag == Template)
        templates_ += token.kind == Token::Kind::StartTag ? 1 : -1;
    else if (token.kind == Token::Kind::StartTag && textElements.has(token.tag) && !token.selfClosing)
        scanner_.textOf(token.tag);
}

// ---- Start tags in ordinary content

TreeBuilder::StartRule const TreeBuilder::startRules[] = {
    { { Address, Article, Aside, Blockquote, Center, Details, Dialog, Dir, Div, Dl, Fieldset, Figcaption, Figure,
          Footer, Header, Hgroup, Main, Menu, Nav, Ol, P, Search, Section, Summary, Ul },
        &TreeBuilder::openBlock },
    { { A }, &TreeBuilder::openLink },
    { { Nobr }, &TreeBuilder::openNobr },
    { formats, &TreeBuilder::openFormat },
    { { Li, Dd, Dt }, &TreeBuilder::openItem },
    { { Area, Br, Embed, Img, Input, Keygen, Wbr }, &TreeBuilder::addInlineLeaf },
    { headings, &TreeBuilder::openHeading },
    { { Table }, &TreeBuilder::openTable },
    { textElements, &TreeBuilder::addTextElement },
    { { Math, Svg }, &TreeBuilder::openForeignElement },
    { { Base, Basefont, Bgsound, Link, Meta, Param, Source, Track }, &TreeBuilder::addLeaf },
    { { Pre, Listing }, &TreeBuilder::openPreformatted },
    { { Hr }, &TreeBuilder::addHorizontalRule },
    { { Form }, &TreeBuilder::openForm },
    { { Button }, &TreeBuilder::openButton },
    { { Option, Optgroup }, &TreeBuilder::openOption },
    { { Template }, &TreeBuilder::openTemplate },
    { { Applet, Marquee, Object }, &TreeBuilder::openObject },
    { { Rb, Rtc, Rp, Rt }, &TreeBuilder::openRuby },
    { { Image }, &TreeBuilder::addImage },
    { { Xmp }, &TreeBuilder::addListing },
    { { Plaintext }, &TreeBuilder::openPlaintext },
    { { Html, Head, Body, Frame, Frameset }, &TreeBuilder::ignore },
};

void TreeBuilder::readFlowStartTag(Token const& token)
{
    // The first match wins, so A and Nobr must keep their own rules ahead of `formats`, which
    // contains them too. A tag without a rule opens as an inline element.
    auto const* const rule = std::ranges::find_if(startRules, [&](auto const& one) { return one.tags.has(token.tag); });
    auto const read = rule == std::end(startRules) ? &TreeBuilder::openInline : rule->read;
    (this->*read)(token);
}

void TreeBuilder::openInline(Token const& token)
{
    reopenFormats();
    open(token);
}

// Doesn't reopen formats; the first text or inline element inside does. In `<p><b>1<p>2` the
// second paragraph closes the first along with its `b`, and the text 2 then gets a copy of `b`
// inside the new paragraph.
void TreeBuilder::openBlock(Token const& token)
{
    closeParagraph();
    open(token);
}

void TreeBuilder::openHeading(Token const& token)
{
    closeParagraph();
    // Only looks at the innermost element: `<h1>1<h2>2` gives siblings, but with an open `span` in
    // between the headings nest.
    if (headings.has(open_.top().tag))
        pop();
    open(token);
}

void TreeBuilder::openItem(Token const& token)
{
    // Dd and Dt close each other. This comes before openBlock, as the new item must become a
    // sibling of the old one.
    close(token.tag == Li ? open_.findInScope(Li, itemLimits) : open_.findInScope(TagSet { Dd, Dt }, itemLimits));
    openBlock(token);
}

void TreeBuilder::openPreformatted(Token const& token)
{
    openBlock(token);
    // A line break right after the tag is not part of the content.
    scanner_.skipLineBreak();
}

void TreeBuilder::openPlaintext(Token const& token)
{
    openBlock(token);
    // Takes the rest of the page as one text, so no end tag can follow.
    insertText(scanner_.remainingText());
}

void TreeBuilder::openForm(Token const& token)
{
    // A form inside a form is ignored. `form_` is reset only by an end tag, even if the element
    // was closed earlier together with its parent.
    if (form_ != 0)
        return;
    openBlock(token);
    form_ = open_.top().node;
}

void TreeBuilder::openTable(Token const& token)
{
    if (!allowsTablesInParagraphs_)
        closeParagraph();
    open(token);
}

void TreeBuilder::openButton(Token const& token)
{
    // Buttons don't nest: an open one ends here with everything inside it.
    close(open_.findInScope(Button));
    openInline(token);
}

void TreeBuilder::openObject(Token const& token)
{
    openInline(token);
    // Shields formats from outside: they are not reopened inside the object. pop clears the list
    // back to this marker when the object closes.
    formats_.pushMarker();
}

void TreeBuilder::openOption(Token const& token)
{
    if (open_.top().tag == Option)
        pop();
    openInline(token);
}

void TreeBuilder::openRuby(Token const& token)
{
    // Rt and Rp may stand inside an open Rtc, so they leave it open, while Rb and Rtc close it.
    // Outside a `ruby` nothing is closed.
    if (open_.findInScope(Ruby) != 0)
        closeImplied(token.tag == Rb || token.tag == Rtc ? impliedEndTags : impliedEndTags.without({ Rtc }));
    open(token);
}

void TreeBuilder::openForeignElement(Token const& token)
{
    reopenFormats();
    // The result is always true here, since Math and Svg are not among the tags that end foreign
    // content.
    readForeignStartTag(token);
}

void TreeBuilder::openTemplate(Token const& token)
{
    // The node is not pushed and stays empty, since readInTemplate takes all tokens up to the end
    // tag.
    addLeaf(token);
    ++templates_;
}

void TreeBuilder::addLeaf(Token const& token)
{
    insert(token);
}

void TreeBuilder::addInlineLeaf(Token const& token)
{
    // Puts an image into the copy of a link that was closed with the previous paragraph.
    reopenFormats();
    insert(token);
}

void TreeBuilder::addImage(Token const& token)
{
    auto image = token;
    // Only the tag changes. The source still points at the original tag, so its attributes stay
    // readable.
    image.tag = Img;
    addInlineLeaf(image);
}

void TreeBuilder::addHorizontalRule(Token const& token)
{
    closeParagraph();
    insert(token);
}

void TreeBuilder::addTextElement(Token const& token)
{
    auto const node = insert(token);
    // Must happen before textOf, which would otherwise include the line break.
    if (token.tag == Textarea)
        scanner_.skipLineBreak();
    auto const text = scanner_.textOf(token.tag);
    // Appended directly, since the element is never on the stack. Raw text is marked, so that
    // appendText later picks the raw decoding for it.
    if (!text.source.empty())
        tree_.append(tree_.add(text.isRaw ? Kind::RawText : Kind::Text, Other, text.source), node);
}

void TreeBuilder::addListing(Token const& token)
{
    closeParagraph();
    reopenFormats();
    addTextElement(token);
}

// ---- End tags in ordinary content

void TreeBuilder::readFlowEndTag(Tag tag)
{
    if (formats.has(tag))
        return closeFormat(tag);
    // Any heading's end tag closes the innermost open heading, so `<h1>1</h2>` ends the `h1`.
    if (headings.has(tag))
        return close(open_.findInScope(headings));
    switch (tag) {
    case Html:
    case Body:
        return; // what follows still belongs to the body
    case Br:
        // `</br>` counts as `<br>`.
        return addInlineLeaf({ .source = {}, .tag = Br });
    case P:
        // `</p>` without an open paragraph leaves an empty one, which still separates the text
        // before and after it.
        if (open_.findInScope(P, paragraphLimits) == 0)
            open({ .source = {}, .tag = P });
        return closeParagraph();
    case Li:
        // Stops at a list, so an `</li>` in an inner list can't close the item around that list.
        return close(open_.findInScope(Li, scopeLimits | TagSet { Ol, Ul }));
    case Form:
        return closeForm();
    default:
        // The end tag of a block may close other blocks inside it. That of an inline element stops
        // at the nearest block, so in `<span><div></span>` both stay open.
        return close(open_.findInScope(tag, blocks.has(tag) ? scopeLimits : blocks));
    }
}

void TreeBuilder::closeForm()
{
    // Reset even if the end tag has no other effect, so that a later form can open.
    auto const form = std::exchange(form_, 0);
    if (positionOf(form) == 0 || !open_.isInScope(positionOf(form)))
        return;
    closeImplied(impliedEndTags);
    // Only the form itself is closed: after `<form><div></form>` the `div` is still open and takes
    // what follows.
    removeFromStack(form);
}

// ---- Tables

// Handles a start tag inside a table but outside its cells. Returns false for ordinary content, which is moved before
// the table.
bool TreeBuilder::readTableStartTag(Token const& token)
{
    switch (token.tag) {
    case Table:
        // A table directly inside a table ends the outer one. The tag is then dispatched again, as
        // the mode has changed.
        close(open_.find(Table));
        readStartTag(token);
        return true;
    case Form: // counts as open, but gets no children
        if (form_ == 0) {
            form_ = tree_.add(Kind::Element, Form, token.source);
            // Uses append, as attach would move the form before the table. It isn't pushed, so its
            // end tag merely resets `form_`.
            tree_.append(form_, open_.top().node);
        }
        return true;
    case Input:
        // A hidden input is dropped, while others are moved before the table.
        return text::equalsIgnoringCase(attribute(token.source, "type").value_or(""), "hidden");
    case Script:
    case Style:
        // Consumes the text along with the tag; neither gets a node.
        scanner_.textOf(token.tag);
        return true;
    default:
        return false;
    }
}

// Closes elements up to the part's proper parent, and inserts implied parents.
void TreeBuilder::openTablePart(Token const& token)
{
    auto const tag = token.tag;
    auto const places = tag == Col ? TagSet { Colgroup, Table }
        : tableCells.has(tag)      ? tableFrame
        : tag == Tr                ? tableBodies | TagSet { Table }
                                   : TagSet { Table };
    // Each set contains Table, and the caller has made sure that one is open, so the loop ends
    // there at the latest.
    while (!places.has(open_.top().tag))
        pop();

    // Appends directly, because attach would put the part before the table.
    auto const openPart = [this](Tag part, std::string_view source) {
        auto const node = tree_.add(Kind::Element, part, source);
        tree_.append(node, open_.top().node);
        push(node, part);
    };
    // Each step looks at the top that the previous one left, so the order counts: for
    // `<table><td>` this opens a `tbody`, then a `tr`, then the cell.
    if (tag == Col && open_.top().tag == Table)
        openPart(Colgroup, {});
    if ((tag == Tr || tableCells.has(tag)) && open_.top().tag == Table)
        openPart(Tbody, {});
    if (tableCells.has(tag) && open_.top().tag != Tr)
        openPart(Tr, {});
    openPart(tag, token.source);
    if (tag == Col)
        pop();
    // Formats from outside the cell or caption must not be reopened in it or closed from within.
    // The marker goes when pop closes the element.
    if (tag == Caption || tableCells.has(tag))
        formats_.pushMarker();
}

// ---- Foreign content: SVG and MathML

// Whether the current element is an SVG or MathML element whose content is HTML.
bool TreeBuilder::isAtIntegrationPoint() const
{
    auto const& top = open_.top();
    // The position found equals the stack's size only if the top element itself is the integration
    // point.
    if (open_.findIntegrationPoint() != open_.size())
        return false;
    // An `annotation-xml` is found by its tag alone, but it holds HTML only if its encoding says
    // so.
    return top.tag != foreign(AnnotationXml) || htmlAnnotations_.contains(top.node);
}

bool TreeBuilder::readsAsForeign(Token const& token) const
{
    if (!isInForeignContent())
        return false;
    // End tags are tried on the foreign elements first, even at an integration point.
    // readForeignEndTag hands back those that match none.
    if (token.kind == Token::Kind::EndTag || token.tag == Mglyph || token.tag == Malignmark)
        return true;
    if (token.tag == Svg && open_.top().tag == foreign(AnnotationXml))
        return false;
    return !isAtIntegrationPoint();
}

// Returns false if the tag ends the foreign content and must be read as HTML.
bool TreeBuilder::readForeignStartTag(Token const& token)
{
    auto const has = [&](std::string_view name) { return attribute(token.source, name).has_value(); };
    // `<font size=2>` ends the foreign content, a plain `<font>` doesn't.
    if (endForeignContent.has(token.tag) || (token.tag == Font && (has("color") || has("face") || has("size")))) {
        leaveForeignContent();
        return false;
    }
    auto const node = insert(token);
    // Here a self-closing tag has no content. The stack holds the foreign variant of the tag, so
    // that searches for HTML elements don't match it, while the node keeps the plain tag.
    if (!token.selfClosing)
        push(node, foreign(token.tag));
    if (token.tag == AnnotationXml && hasHtmlEncoding(token))
        htmlAnnotations_.insert(node);
    return true;
}

bool TreeBuilder::readForeignEndTag(Token const& token)
{
    if (token.tag == Br || token.tag == P) {
        leaveForeignContent();
        return false;
    }
    auto const position = open_.find(foreign(token.tag));
    // Elements outside the nearest integration point are out of reach. The tag is then read by the
    // HTML rules.
    if (position == 0 || position < open_.findIntegrationPoint())
        return false;
    close(position);
    return true;
}

void TreeBuilder::leaveForeignContent()
{
    // Stops at an integration point too, since HTML may continue there.
    while (isInForeignContent() && !isAtIntegrationPoint())
        pop();
}

// ---- Misnested formatting elements

void TreeBuilder::openFormat(Token const& token)
{
    openInline(token);
    // Added after opening, so that the entry refers to the new node. The source lets later copies
    // keep the attributes.
    formats_.add({ open_.top().node, token.tag, token.source });
}

// Links don't nest.
void TreeBuilder::openLink(Token const& token)
{
    // closeFormat can leave the link in the list or on the stack, for instance if it is out of
    // scope, so both are cleaned up here. The entry is looked up again by its node, because its
    // index may have changed.
    if (auto const index = formats_.find(A); index != formats_.size()) {
        auto const link = formats_[index].node;
        closeFormat(A);
        if (auto const left = formats_.findNode(link); left != formats_.size())
            formats_.remove(left);
        removeFromStack(link);
    }
    openFormat(token);
}

void TreeBuilder::openNobr(Token const& token)
{
    // Reopens first, so that a `nobr` closed with an earlier block is open again and gets closed
    // properly.
    reopenFormats();
    if (open_.findInScope(Nobr) != 0)
        closeFormat(Nobr);
    openFormat(token);
}

void TreeBuilder::reopenFormats()
{
    // An entry without a node also stops the walk back, which keeps formats from before it closed.
    auto const isClosed = [this](Format const& format) { return format.node != 0 && positionOf(format.node) == 0; };
    auto first = formats_.size();
    while (first > 0 && isClosed(formats_[first - 1]))
        --first;
    // Goes forward from the outermost closed format, which restores the original nesting. If the
    // budget runs out, the remaining formats stay closed.
    for (; first < formats_.size() && mayCopy(formats_[first]); ++first) {
        open({ .source = formats_[first].source, .tag = formats_[first].tag });
        // The end tag must now close the copy, not the element it was made from.
        formats_[first].node = open_.top().node;
    }
}

// Copies are charged against a budget: an unclosed link with a long URL would be copied into every paragraph, and one
// end tag can move a thousand blocks.
bool TreeBuilder::mayCopy(Format const& format, std::size_t elementsMoved)
{
    // Copying a plain `<b>` costs 24 + 3 = 27 bytes if no elements are moved.
    auto const cost = sizeof(Tree::Record) + format.source.size() + elementsMoved * sizeof(OpenElement);
    // Checked before subtracting, as the unsigned budget would wrap around below zero.
    if (cost > copyBudget_)
        return false;
    copyBudget_ -= cost;
    return true;
}

void TreeBuilder::closeFormat(Tag tag)
{
    // An element that is no longer in the list needs no repair.
    if (open_.top().tag == tag && formats_.findNode(open_.top().node) == formats_.size())
        return pop();
    constexpr int rounds = 8; // as in every browser
    for (int round = 0; round < rounds; ++round) {
        auto const format = formats_.find(tag);
        // Without an entry the tag is treated like that of any inline element.
        if (format == formats_.size())
            return close(open_.findInScope(tag, blocks));
        if (!closeFormatAround(format))
            return;
    }
}

// One round of the adoption agency algorithm. Blocks opened inside the formatting element stay open, and their content
// so far is wrapped in a copy of it: `<b>1<p>2</b>3` becomes `<b>1</b><p><b>2</b>3`. Each round handles one block;
// returns false if none was left.
bool TreeBuilder::closeFormatAround(Formats::Index index)
{
    constexpr int maxCopies = 3;

    // A copy, since the list changes below.
    auto const format = formats_[index];
    auto const position = positionOf(format.node);
    // The element was closed with a parent. Dropping its entry keeps it from being reopened.
    if (position == 0) {
        formats_.remove(index);
        return false;
    }
    if (!open_.isInScope(position))
        return false;
    // No block is open inside, so closing is enough. In `<b><i>1</b>2` this closes the `i` too,
    // but its entry remains, and reopenFormats copies it for the 2.
    if (position > open_.find(blocks)) {
        close(position);
        formats_.remove(index);
        return false;
    }
    if (!mayCopy(format, open_.size() - position))
        return false;

    auto const inside = popFrom(position); // starts with the formatting element
    // Always finds one, as the check above has returned if no block was inside. It is never the
    // first element, because formatting elements aren't blocks.
    auto const block = std::ranges::find_if(inside, [](auto const& element) { return blocks.has(element.tag); });
    // Must happen while the block's parent is still the old one.
    tree_.detach(block->node);

    // Other formatting elements between the two are copied around the block.
    auto outermost = block->node;
    // The place in the list where the new copy of the formatting element will go.
    auto bookmark = index;
    std::vector<OpenElement> copies;
    for (auto element = block - 1; element != inside.begin(); --element) {
        auto const other = formats_.findNode(element->node);
        // Elements that aren't in the list get no copy and stay closed.
        if (other == formats_.size())
            continue;
        // Only the three elements next to the block qualify. Those further out lose their entry
        // too, so they are not reopened later.
        if (block - element > maxCopies || !mayCopy(formats_[other])) {
            formats_.remove(other);
            // Removing an entry shifts the later ones down by one.
            index -= other < index;
            bookmark -= other < bookmark;
            continue;
        }
        auto const copy = tree_.add(Kind::Element, element->tag, formats_[other].source);
        formats_[other].node = copy;
        // Right after the innermost copied element, because the new copy is nested inside it.
        if (outermost == block->node)
            bookmark = other + 1;
        tree_.append(outermost, copy);
        outermost = copy;
        copies.push_back({ .node = copy, .tag = element->tag });
    }
    // After popFrom the top is the element that was open around the formatting element.
    attach(outermost, open_.top());

    auto const copy = tree_.add(Kind::Element, format.tag, format.source);
    // The block's content moves into the copy, which then becomes the block's only child.
    tree_.moveChildren(block->node, copy);
    tree_.append(copy, block->node);
    formats_.insert(bookmark, { copy, format.tag, format.source });
    // An insertion at or before the old entry has shifted it: with both at 2, the old one is now
    // at 3.
    formats_.remove(index + (bookmark <= index));

    // Restores the stack in nesting order. The copies were collected from the inside out, so they
    // are reversed, and the elements inside the block follow the new copy, which now contains
    // their nodes.
    for (auto const& element : std::views::reverse(copies))
        push(element.node, element.tag);
    push(block->node, block->tag);
    push(copy, format.tag);
    for (auto element = block + 1; element != inside.end(); ++element)
        push(element->node, element->tag);
    // The list now has the new copy, so the next round handles a further block inside it, or
    // closes it.
    return true;
}

// ---- Nodes and open elements

Node TreeBuilder::insert(Token const& token)
{
    auto const node = tree_.add(Kind::Element, token.tag, token.source);
    attach(node, open_.top());
    return node;
}

// Invisible, but it separates the text nodes around it.
void TreeBuilder::addComment(Token const& token)
{
    // Stays where it is even in a table, as it is invisible.
    tree_.append(tree_.add(Kind::Comment, Other, token.source), open_.top().node);
}

void TreeBuilder::insertText(Token const& token)
{
    if (!token.source.empty())
        attach(tree_.add(token.isRaw ? Kind::RawText : Kind::Text, Other, token.source), open_.top());
}

// Content that is not allowed in a table is inserted before it (foster parenting).
void TreeBuilder::attach(Node node, OpenElement const& parent)
{
    // These tags are opened only within an open table, so the search finds one. The new node
    // becomes the table's sibling, and several such nodes keep their order.
    if (tableFrame.has(parent.tag))
        tree_.insertBefore(node, open_.at(open_.find(Table)).node);
    else
        tree_.append(node, parent.node);
}

void TreeBuilder::push(Node node, Tag tag)
{
    open_.push(node, tag);
    // Taken after the push, so positions count from 1 and 0 is free for "not open".
    tree_.records_[node].openAt = open_.size();
}

void TreeBuilder::pop()
{
    constexpr TagSet markerElements = tableCells | TagSet { Applet, Caption, Marquee, Object };
    auto const element = open_.pop();
    tree_.records_[element.node].openAt = 0;
    // Formats opened inside a cell or object end with it.
    if (markerElements.has(element.tag))
        formats_.clearToLastMarker();
}

void TreeBuilder::close(Position position)
{
    while (position != 0 && open_.size() >= position)
        pop();
}

void TreeBuilder::closeParagraph()
{
    close(open_.findInScope(P, paragraphLimits));
}

void TreeBuilder::closeImplied(TagSet const& tags)
{
    // Stops at the first element that isn't in the set, even if others further out are.
    while (tags.has(open_.top().tag))
        pop();
}

// Pops an element and everything inside it, and returns them outermost first.
std::vector<OpenElement> TreeBuilder::popFrom(Position position)
{
    std::vector<OpenElement> taken;
    // The position must not be 0, which would empty the stack. Unlike pop this leaves the markers
    // alone, since most callers' elements go back on the stack.
    while (open_.size() >= position) {
        taken.push_back(open_.pop());
        tree_.records_[taken.back().node].openAt = 0;
    }
    std::ranges::reverse(taken);
    return taken;
}

// Removes one element from the stack, and leaves those inside it open.
void TreeBuilder::removeFromStack(Node node)
{
    if (positionOf(node) == 0)
        return;
    // Pushing the inner elements again gives them their new positions: with the node at 4, the one
    // at 5 moves to 4.
    auto const inside = popFrom(positionOf(node));
    for (auto const& element : inside | std::views::drop(1))
        push(element.node, element.tag);
}

} // namespace zelvik::html
