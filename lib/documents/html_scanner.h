// Cuts the source of a page into tags, comments and the text between them, as the HTML standard says. Nothing is
// copied: a token tells where it stands.
#pragma once

#include "lib/documents/html_tags.h"

#include <optional>
#include <string>
#include <string_view>

namespace zelvik::html {

struct Token {
    enum class Kind { Text, StartTag, EndTag, Comment, Doctype, End };
    Kind kind = Kind::End;
    std::string_view source; // a tag with its brackets, a text as it is spelled
    Tag tag = Tag::Other;    // of a start or end tag
    bool closesItself = false;
    bool isRaw = false; // a text whose character references mean nothing
};

class Scanner {
public:
    explicit Scanner(std::string_view page)
        : page_(page)
    {
    }

    // Only foreign content (SVG, MathML) has CDATA sections.
    Token next(bool allowCdata);

    // What an element like `script` or `title` holds: text up to its own end tag, which is taken too.
    Token textOf(Tag);
    Token everythingLeft();

    // The line break that may follow `<pre>` without being part of the text.
    void skipLineBreak();

private:
    Token token(Token::Kind, std::size_t end);
    Token tagToken(Token::Kind, std::size_t nameStart);
    Token declaration(bool allowCdata);
    std::size_t findEndTag(Tag) const;
    std::size_t behindBracket() const;

    std::string_view page_;
    std::size_t at_ = 0;
};

// The value of an attribute in the source of a start tag: the first one with this name, in lower case.
std::optional<std::string> attribute(std::string_view startTag, std::string_view name);

} // namespace zelvik::html
