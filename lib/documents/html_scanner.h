// The HTML tokeniser. Tokens are views into the page; nothing is copied.
#pragma once

#include "lib/documents/html_tags.h"

#include <optional>
#include <string>
#include <string_view>

namespace zelvik::html {

struct Token {
    enum class Kind { Text, StartTag, EndTag, Comment, Doctype, End };
    Kind kind = Kind::End;
    std::string_view source; // a tag with its brackets, or undecoded text
    Tag tag = Tag::Other;    // of a start or end tag
    bool selfClosing = false;
    bool isRaw = false; // text whose character references are not decoded
};

class Scanner {
public:
    explicit Scanner(std::string_view page)
        : page_(page)
    {
    }

    // Only foreign content (SVG, MathML) has CDATA sections.
    Token next(bool allowCdata);

    // The content of an element such as `script` or `title`. Also consumes its end tag.
    Token textOf(Tag);
    Token remainingText();

    // Skips the line break that may follow `<pre>`.
    void skipLineBreak();

private:
    Token token(Token::Kind, std::size_t end);
    Token tagToken(Token::Kind, std::size_t nameStart);
    Token declaration(bool allowCdata);
    std::size_t findEndTag(Tag) const;
    std::size_t afterClosingBracket() const;

    std::string_view page_;
    std::size_t at_ = 0;
};

// The value of the first attribute with this (lowercase) name in a start tag.
std::optional<std::string> attribute(std::string_view startTag, std::string_view name);

} // namespace zelvik::html
