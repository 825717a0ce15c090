/*
 * Cuts a page into text, tags, comments and doctypes while one position, `at_`, moves forward
 * through it. `next` picks the token by the characters after "<", passing tags to `tagToken` and
 * "<!" to `declaration`; at the end of the page it gives a token of kind End. `textOf` and
 * `remainingText` read from the same position, so they must be called right after the start tag
 * whose content they take. `Attributes` finds where a tag ends and later serves `attribute`, so
 * both treat a quoted ">" alike.
 */
#include "lib/documents/html_scanner.h"

#include "base/text.h"
#include "lib/documents/html_entities.h"

#include <algorithm>
#include <utility>

namespace zelvik::html {

namespace {

bool isLetter(char c)
{
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}
bool isSpace(char c)
{
    return c == ' ' || c == '\n' || c == '\t' || c == '\r' || c == '\f';
}
bool endsName(char c)
{
    return isSpace(c) || c == '/' || c == '>';
}

// Iterates over a tag's attributes, from the end of its name to its ">".
class Attributes {
public:
    explicit Attributes(std::string_view source)
        : source_(source)
    {
    }

    // Returns false after the last attribute.
    bool next()
    {
        selfClosing = false;
        // Only the last skipped character counts: "/>" is self-closing, "/ >" is not.
        for (; at < source_.size() && (isSpace(source_[at]) || source_[at] == '/'); ++at)
            selfClosing = source_[at] == '/';
        if (at == source_.size())
            return false;
        if (source_[at] == '>') {
            isComplete = true;
            ++at;
            return false;
        }

        // Taking one character unconditionally makes each call advance, so the loops over `next`
        // end.
        auto const start = at++; // also "=" can begin a name
        skipTo([](char c) { return endsName(c) || c == '='; });
        name = source_.substr(start, at - start);
        value = {};
        auto const nameEnd = at;
        skipTo([](char c) { return !isSpace(c); });
        if (at == source_.size() || source_[at] != '=') {
            // No "=" follows, so the name has no value: "a b=c" gives "a" with an empty value,
            // then "b" with "c".
            at = nameEnd;
            return true;
        }
        ++at;
        skipTo([](char c) { return !isSpace(c); });
        takeValue();
        return true;
    }

    std::string_view name;
    std::string_view value;
    // Offset in the source; once a complete tag has been read, it is just past the ">".
    std::size_t at = 0;
    bool selfClosing = false;
    bool isComplete = false; // the ">" was there

private:
    void skipTo(bool (*wanted)(char))
    {
        while (at < source_.size() && !wanted(source_[at]))
            ++at;
    }

    void takeValue()
    {
        // At the end of the source, ">" stands for "no quote", and the unquoted branch yields an
        // empty value.
        char const quote = at < source_.size() ? source_[at] : '>';
        if (quote == '"' || quote == '\'') {
            // Without a closing quote the value takes all that is left, and the tag then counts as
            // incomplete.
            auto const end = std::min(source_.find(quote, at + 1), source_.size());
            value = source_.substr(at + 1, end - at - 1);
            at = std::min(end + 1, source_.size());
        } else {
            auto const start = at;
            // A "/" doesn't end an unquoted value: "src=x/>" gives "x/" and no self-closing tag.
            skipTo([](char c) { return isSpace(c) || c == '>'; });
            value = source_.substr(start, at - start);
        }
    }

    std::string_view source_;
};

// The tag name after "<" or "</".
std::string_view nameAt(std::string_view source)
{
    return source.substr(0, static_cast<std::size_t>(std::ranges::find_if(source, endsName) - source.begin()));
}

// After "</" a third character is required, so `next` may read `page_[at_ + 2]`. Other uses of
// "<", as in "a < b" or "<3", remain text.
bool startsMarkup(std::string_view source)
{
    if (source.size() < 2)
        return false;
    return isLetter(source[1]) || source[1] == '!' || source[1] == '?' || (source[1] == '/' && source.size() > 2);
}

} // namespace

// Moves `at_` to the token's end, so whatever needs the old position must run earlier. An `end` of
// npos means the end of the page.
Token Scanner::token(Token::Kind kind, std::size_t end)
{
    end = std::min(end, page_.size());
    auto const start = std::exchange(at_, end);
    return { .kind = kind, .source = page_.substr(start, end - start) };
}

std::size_t Scanner::afterClosingBracket() const
{
    auto const bracket = page_.find('>', at_);
    return bracket == std::string_view::npos ? page_.size() : bracket + 1;
}

Token Scanner::next(bool allowCdata)
{
    while (at_ < page_.size()) {
        auto end = page_.find('<', at_);
        while (end != std::string_view::npos && !startsMarkup(page_.substr(end)))
            end = page_.find('<', end + 1);
        if (end != at_)
            return token(Token::Kind::Text, end);

        char const first = page_[at_ + 1];
        if (isLetter(first))
            return tagToken(Token::Kind::StartTag, at_ + 1);
        if (first == '!')
            return declaration(allowCdata);
        if (first == '/' && isLetter(page_[at_ + 2]))
            return tagToken(Token::Kind::EndTag, at_ + 2);
        // Both "<?x?>" and "</ x>" become comments up to the next ">".
        if (first == '?' || page_[at_ + 2] != '>')
            return token(Token::Kind::Comment, afterClosingBracket());
        at_ += 3; // "</>" is ignored
    }
    return {};
}

// Walks over all attributes to find the ">" that closes the tag, since one inside quotes doesn't.
Token Scanner::tagToken(Token::Kind kind, std::size_t nameStart)
{
    auto const name = nameAt(page_.substr(nameStart));
    auto const nameEnd = nameStart + name.size();
    Attributes attributes(page_.substr(nameEnd));
    while (attributes.next()) { }
    if (!attributes.isComplete) {
        at_ = page_.size(); // a truncated tag is ignored
        return {};
    }
    auto result = token(kind, nameEnd + attributes.at);
    result.tag = tagNamed(name);
    result.selfClosing = attributes.selfClosing;
    return result;
}

Token Scanner::declaration(bool allowCdata)
{
    constexpr std::string_view cdata = "<![CDATA[";
    constexpr std::string_view doctype = "<!doctype";
    auto const source = page_.substr(at_);
    if (source.starts_with("<!--")) {
        // The dashes of "<!-->" open and close.
        for (auto end = source.find('>', 4); end != std::string_view::npos; end = source.find('>', end + 1)) {
            // With `end >= 7` the "--!" can't borrow the dashes of the opening "<!--": "<!--!>"
            // stays open, "<!----!>" closes.
            if (source.substr(end - 2, 2) == "--" || (end >= 7 && source.substr(end - 3, 3) == "--!"))
                return token(Token::Kind::Comment, at_ + end + 1);
        }
        return token(Token::Kind::Comment, page_.size());
    }
    if (allowCdata && source.starts_with(cdata)) {
        at_ += cdata.size();
        auto text = token(Token::Kind::Text, page_.find("]]>", at_));
        text.isRaw = true;
        // Skips the "]]>"; the minimum matters when it is absent and `at_` is already at the end.
        at_ = std::min(at_ + 3, page_.size());
        return text;
    }
    bool const isDoctype = text::equalsIgnoringCase(source.substr(0, doctype.size()), doctype);
    return token(isDoctype ? Token::Kind::Doctype : Token::Kind::Comment, afterClosingBracket());
}

// Returns the offset of the "</" that ends the element, or the page size if there is none.
std::size_t Scanner::findEndTag(Tag tag) const
{
    auto const hasName = [&](std::size_t start) {
        constexpr std::size_t beyondLongestName = 9; // in a run of "<" a name would reach to the end of the page
        auto const name = nameAt(page_.substr(std::min(start, page_.size()), beyondLongestName));
        // A name that touches the end of the page doesn't count, as nothing ended it.
        return start + name.size() < page_.size() && tagNamed(name) == tag;
    };
    // Inside a comment, a script may contain another script's start and end tags.
    bool inComment = false;
    bool inNestedScript = false;
    for (auto at = at_; at < page_.size(); ++at) {
        if (page_[at] == '-' && inComment && page_.substr(at, 3) == "-->") {
            inComment = inNestedScript = false;
        } else if (page_[at] != '<') {
            continue;
        } else if (page_.substr(at, 2) == "</" && hasName(at + 2)) {
            // In `<!-- <script>x</script> --> x</script>` the first end tag only closes the nested
            // script; the second one is returned.
            if (!std::exchange(inNestedScript, false))
                return at;
        } else if (tag == Tag::Script && !inComment) {
            inComment = page_.substr(at, 4) == "<!--";
            at += inComment; // the dashes of "<!-->" open and close
        } else if (inComment && !inNestedScript) {
            inNestedScript = hasName(at + 1);
        }
    }
    return page_.size();
}

Token Scanner::textOf(Tag tag)
{
    auto text = token(Token::Kind::Text, findEndTag(tag));
    // References in a title or textarea are decoded; in other elements, such as a script, they are
    // literal text.
    text.isRaw = tag != Tag::Title && tag != Tag::Textarea;
    // The end tag's token is dropped; the call only moves `at_` past it.
    if (at_ < page_.size())
        tagToken(Token::Kind::EndTag, at_ + 2);
    return text;
}

Token Scanner::remainingText()
{
    auto text = token(Token::Kind::Text, page_.size());
    text.isRaw = true;
    return text;
}

void Scanner::skipLineBreak()
{
    // The pair is tested first, or the "\n" of "\r\n" would survive.
    if (page_.substr(at_, 2) == "\r\n")
        at_ += 2;
    else if (page_.substr(at_, 1) == "\n" || page_.substr(at_, 1) == "\r")
        ++at_;
}

// `startTag` must begin with "<", as the source of a tag token does. An attribute without a value
// gives an empty string, a missing one nullopt.
std::optional<std::string> attribute(std::string_view startTag, std::string_view name)
{
    Attributes attributes(startTag.substr(1 + nameAt(startTag.substr(1)).size()));
    while (attributes.next()) {
        if (text::equalsIgnoringCase(attributes.name, name)) {
            std::string value;
            appendDecoded(value, attributes.value, Decoding::Attribute);
            return value;
        }
    }
    return std::nullopt;
}

} // namespace zelvik::html
