// The tree construction stage of the HTML standard, without the states that only matter for the head, scripts or parse
// errors.
#pragma once

#include "lib/documents/html_formats.h"
#include "lib/documents/html_open_elements.h"
#include "lib/documents/html_scanner.h"
#include "lib/documents/html_tree.h"

#include <set>

namespace zelvik::html {

class TreeBuilder {
public:
    explicit TreeBuilder(Tree& tree);

    void run();

private:
    using Kind = Tree::Kind;
    using Position = OpenElements::Position;
    using ReadTag = void (TreeBuilder::*)(Token const&);

    // ---- Dispatching tokens by insertion mode

    void readText(Token const&);
    void readStartTag(Token const&);
    void readEndTag(Token const&);
    void readInTemplate(Token const&);
    void openBody();

    // ---- Start tags in ordinary content

    struct StartRule {
        TagSet tags;
        ReadTag read;
    };
    static StartRule const startRules[];
    void readFlowStartTag(Token const&);
    void ignore(Token const&) { }
    void addTextElement(Token const&);
    void addListing(Token const&);
    void addLeaf(Token const&);
    void addInlineLeaf(Token const&);
    void addImage(Token const&);
    void addHorizontalRule(Token const&);
    void openBlock(Token const&);
    void openHeading(Token const&);
    void openItem(Token const&);
    void openPreformatted(Token const&);
    void openPlaintext(Token const&);
    void openForm(Token const&);
    void openTable(Token const&);
    void openLink(Token const&);
    void openNobr(Token const&);
    void openFormat(Token const&);
    void openButton(Token const&);
    void openObject(Token const&);
    void openOption(Token const&);
    void openRuby(Token const&);
    void openForeignElement(Token const&);
    void openTemplate(Token const&);
    void openInline(Token const&);

    // ---- End tags in ordinary content

    void readFlowEndTag(Tag);
    void closeForm();

    // ---- Tables

    bool readTableStartTag(Token const&);
    void openTablePart(Token const&);

    // ---- Foreign content: SVG and MathML

    bool isInForeignContent() const { return isForeign(open_.top().tag); }
    bool isAtIntegrationPoint() const;
    bool readsAsForeign(Token const&) const;
    bool readForeignStartTag(Token const&);
    bool readForeignEndTag(Token const&);
    void leaveForeignContent();

    // ---- Misnested formatting elements

    void closeFormat(Tag);
    bool closeFormatAround(Formats::Index);
    void reopenFormats();
    bool mayCopy(Format const&, std::size_t elementsMoved = 0);

    // ---- Nodes and open elements

    Node insert(Token const&);
    void insertText(Token const&);
    void addComment(Token const&);
    void attach(Node, OpenElement const& parent);
    void open(Token const& token) { push(insert(token), token.tag); }
    void push(Node, Tag);
    void pop();
    void close(Position); // and everything inside it; 0 closes nothing
    void closeParagraph();
    void closeImplied(TagSet const&);
    std::vector<OpenElement> popFrom(Position);
    void removeFromStack(Node);
    Position positionOf(Node node) const { return tree_.records_[node].openAt; }

    Tree& tree_;
    Scanner scanner_;
    OpenElements open_;
    Formats formats_;
    Node form_ = 0;
    std::set<Node> htmlAnnotations_;       // cached, as it is needed for every tag inside them
    int templates_ = 0;                    // the number of open templates
    bool headEnded_ = false;               // a `noscript` then begins the body
    bool allowsTablesInParagraphs_ = true; // quirks mode, for pages without a doctype
    std::size_t copyBudget_;
};

} // namespace zelvik::html
