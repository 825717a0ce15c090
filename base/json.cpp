/*
 * Parses JSON into values and writes it back. The Reader moves one position through the text and
 * offers typed reads, a read into a Value tree, or skipping. It keeps the first error; from then
 * on next() finds nothing and more() ends the loops, so a caller can read on and check once in
 * finish(). A container is read with enter() and then more() before each element. The Writer
 * appends to a string and tracks whether the current container is still empty, from which
 * separate() decides on the comma.
 */
#include "base/json.h"

#include "base/number.h"
#include "base/text.h"
#include "base/time_text.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

namespace zelvik::json {

namespace {

constexpr std::string_view unsetTime = "0001-01-01T00:00:00Z";

bool isDigit(char c)
{
    return c >= '0' && c <= '9';
}
// Goes by the spelling, not the value: 1.0 and 1e2 do not count as integers.
bool isInteger(std::string_view number)
{
    return number.find_first_of(".eE") == std::string_view::npos;
}
bool isBlank(char c)
{
    return c == ' ' || c == '\t' || c == '\n' || c == '\r';
}

// The ASCII characters that need no escape in a string.
constexpr std::array<bool, 256> plainExcept(std::string_view escaped)
{
    // Control characters and bytes from 0x80 up stay false, so Writer::string() stops at them and
    // looks closer.
    std::array<bool, 256> result {};
    for (std::size_t c = 0x20; c < 0x80; ++c)
        result[c] = !escaped.contains(static_cast<char>(c));
    return result;
}
constexpr auto plain = plainExcept("\"\\");
constexpr auto plainWithoutMarkup = plainExcept("\"\\<>&");

// Returns nothing when the number overflows.
std::optional<double> parseDouble(std::string_view text)
{
    double value = 0;
    if (std::from_chars(text.data(), text.data() + text.size(), value).ec == std::errc())
        return value;
    // Underflow gives zero.
    auto const exponent = text.find_first_of("eE");
    // from_chars() reports too large and too small with the same error, so the sign of the
    // exponent decides: 1e-999 gives 0, while 1e999 gives nothing.
    if (exponent != std::string_view::npos && text.substr(exponent + 1).starts_with('-'))
        return 0.0;
    return std::nullopt;
}

} // namespace

// ---- Value

bool Raw::empty() const
{
    // White space counts as empty, in line with Writer::raw(), which writes null for it.
    return text::trim(text).empty();
}

std::optional<bool> Value::boolean() const
{
    auto const* value = std::get_if<bool>(&data_);
    return value ? std::optional(*value) : std::nullopt;
}

std::optional<std::int64_t> Value::integer() const
{
    if (auto const* value = std::get_if<std::int64_t>(&data_))
        return *value;
    // The Reader stores a number as unsigned only when it does not fit the signed type, but a
    // program may store a small one that way. 5 is converted, 9223372036854775808 is not. A double
    // gives nothing, even when it is whole.
    if (auto const* value = std::get_if<std::uint64_t>(&data_); value && std::in_range<std::int64_t>(*value))
        return static_cast<std::int64_t>(*value);
    return std::nullopt;
}

std::optional<std::uint64_t> Value::unsignedInteger() const
{
    if (auto const* value = std::get_if<std::uint64_t>(&data_))
        return *value;
    if (auto const* value = std::get_if<std::int64_t>(&data_); value && *value >= 0)
        return static_cast<std::uint64_t>(*value);
    return std::nullopt;
}

// Integers beyond 2^53 may be rounded: 9007199254740993 becomes 9007199254740992.
std::optional<double> Value::number() const
{
    if (auto const* value = std::get_if<double>(&data_))
        return *value;
    if (auto const* value = std::get_if<std::int64_t>(&data_))
        return static_cast<double>(*value);
    if (auto const* value = std::get_if<std::uint64_t>(&data_))
        return static_cast<double>(*value);
    return std::nullopt;
}

// Returns null both when the key is missing and when this is not an object. The pointer refers to
// the stored member, so it must not be used after that member is gone.
Value const* Value::find(std::string_view key) const
{
    auto const* members = object();
    if (!members)
        return nullptr;
    auto const member = members->find(key);
    return member == members->end() ? nullptr : &member->second;
}

// A missing member, a member that is not a text and an empty text all give an empty view. The view
// refers to the stored string.
std::string_view Value::textAt(std::string_view key) const
{
    auto const* member = find(key);
    auto const* content = member ? member->text() : nullptr;
    return content ? std::string_view(*content) : std::string_view();
}

Value& Value::operator[](std::string_view key)
{
    // A value of another kind is discarded and replaced by an empty object. A key that is missing
    // is then added with an empty Value, so reading through this operator also changes the object.
    if (!object())
        data_ = Object();
    auto& members = std::get<Object>(data_);
    auto const member = members.find(key);
    return member == members.end() ? members.emplace(key, Value()).first->second : member->second;
}

void Value::push(Value element)
{
    if (!array())
        data_ = Array();
    std::get<Array>(data_).push_back(std::move(element));
}

// ---- Reader

std::size_t findKey(std::span<std::string_view const> keys, std::string_view key)
{
    // An exact match wins over an earlier one that differs in case: with the keys id and ID,
    // looking for ID gives 1. When nothing matches, the result is the number of keys.
    auto found = std::ranges::find(keys, key);
    if (found == keys.end())
        found = std::ranges::find_if(keys, [&](auto candidate) { return text::equalsIgnoringCase(candidate, key); });
    return static_cast<std::size_t>(found - keys.begin());
}

Reader::Reader(std::string_view text, int depthLimit)
    : text_(text)
    , depthLimit_(depthLimit)
{
}

void Reader::applyRequestLimits()
{
    valuesLeft_ = requestValueLimit;
    constexpr std::size_t repairLimit = 1 << 20;
    // Up to 1048576 bytes, invalid UTF-8 is let through here and repaired in readText(). Beyond
    // that it is an error.
    if (text_.size() > repairLimit && !text::isValidUtf8(text_))
        fail("a request of more than 1 MiB must be valid UTF-8");
}

void Reader::countElement(std::size_t size)
{
    // Charges large elements by their memory: one of up to sizeof(Value) adds nothing, one of
    // three times that size adds 2. The size must not be 0, or the subtraction wraps around.
    countValues((size - 1) / sizeof(Value)); // more() has counted the first
}

void Reader::countValues(std::size_t count)
{
    // The budget is reduced only when it suffices, so it can't wrap around below zero.
    if (count <= valuesLeft_)
        valuesLeft_ -= count;
    else if (!error_)
        error_ = Error(fmt::format("too many JSON values: the limit is {}", requestValueLimit), Cause::Syntax);
}

void Reader::skipSpace()
{
    while (at_ < text_.size() && isBlank(text_[at_]))
        ++at_;
}

void Reader::fail(std::string_view message)
{
    // The key is the one that readKey() read last, so an error inside a list names the key that
    // the list belongs to, or a later one from within it.
    if (!error_)
        error_ = Error(
            key_.empty() ? std::string(message) : fmt::format("{}: {}", text::quote(key_), message), Cause::Syntax);
}

void Reader::syntaxError(std::string_view expected)
{
    if (error_)
        return;
    if (at_ >= text_.size()) {
        error_ = Error("unexpected end of JSON input", Cause::Syntax);
    } else {
        // Takes a whole character, so that the message does not cut a multi-byte one apart. Its
        // length is the difference between the two sizes.
        auto rest = text_.substr(at_);
        auto const start = rest;
        text::takeCharacter(rest);
        error_ = Error(fmt::format("invalid character {} at byte {}: expected {}",
                           text::quote(start.substr(0, start.size() - rest.size())), at_, expected),
            Cause::Syntax);
    }
}

// Skipping consumes the value, which leaves the position at the comma or bracket that more()
// expects.
void Reader::unknownKey()
{
    if (refuseUnknownKeys)
        fail("unknown key");
    else
        skipValue();
}

// Looks only at the first character and consumes nothing but white space, so it can be called
// repeatedly. The scan functions check the rest. After an error it returns Nothing, which keeps
// the other methods from reading further.
Reader::Kind Reader::next()
{
    skipSpace();
    if (error_ || at_ >= text_.size())
        return Kind::Nothing;
    switch (char const c = text_[at_]) {
    case 'n':
        return Kind::Null;
    case 't':
    case 'f':
        return Kind::Boolean;
    case '"':
        return Kind::Text;
    case '[':
        return Kind::List;
    case '{':
        return Kind::Map;
    default:
        return c == '-' || isDigit(c) ? Kind::Number : Kind::Nothing;
    }
}

bool Reader::scanWord(std::string_view word)
{
    // Near the end substr() returns fewer characters, so a truncated word fails the comparison and
    // nothing is read past the end.
    if (text_.substr(at_, word.size()) != word) {
        syntaxError("a value");
        return false;
    }
    at_ += word.size();
    return true;
}

bool Reader::readNull()
{
    // Returns false without an error when another kind of value follows, so the caller can go on
    // and read that instead.
    return next() == Kind::Null && scanWord("null");
}

bool Reader::readBoolean()
{
    if (next() != Kind::Boolean) {
        // Nothing means that no JSON value starts here, which is reported with its position. A
        // value of another kind is reported with its key. The other typed reads make the same
        // distinction.
        next() == Kind::Nothing ? syntaxError("a value") : fail("expected true or false");
        return false;
    }
    bool const value = text_[at_] == 't';
    // A failed read gives false as well; only the stored error tells the two apart.
    return scanWord(value ? "true" : "false") && value;
}

std::string_view Reader::scanNumber()
{
    if (auto const kind = next(); kind != Kind::Number) {
        kind == Kind::Nothing ? syntaxError("a value") : fail("expected a number");
        return {};
    }
    auto const start = at_;
    auto const digits = [&] {
        auto const before = at_;
        while (at_ < text_.size() && isDigit(text_[at_]))
            ++at_;
        if (at_ == before)
            syntaxError("a digit");
    };
    auto const at = [&](char c) { return at_ < text_.size() && text_[at_] == c; };

    if (at('-'))
        ++at_;
    // No digits are taken after a leading zero. In 012 the number is 0, and the 1 is refused by
    // the next more() or finish().
    if (at('0'))
        ++at_;
    else
        digits();
    if (at('.')) {
        ++at_;
        digits();
    }
    if (at('e') || at('E')) {
        ++at_;
        if (at('+') || at('-'))
            ++at_;
        digits();
    }
    // Only the grammar has been checked. The caller converts the text, since the same spelling may
    // be wanted as an integer or as a double.
    return error_ ? std::string_view() : text_.substr(start, at_ - start);
}

std::int64_t Reader::readInteger()
{
    auto const number = scanNumber();
    auto const value = text::toNumber<std::int64_t>(number);
    // The spelling selects the message: 9223372036854775808 is too large, while 1.5 is not a whole
    // number. If scanNumber() has already failed, its error is kept.
    if (!value)
        fail(isInteger(number) ? "the number is too large" : "expected a whole number");
    return value.value_or(0);
}

std::uint64_t Reader::readUnsignedInteger()
{
    auto const number = scanNumber();
    auto const value = text::toNumber<std::uint64_t>(number);
    if (!value)
        fail(number.starts_with('-') || !isInteger(number) ? "expected a whole number that is not negative"
                                                           : "the number is too large");
    return value.value_or(0);
}

double Reader::readNumber()
{
    auto const number = scanNumber();
    // After an error the text is empty, so 0 is used and no conversion is attempted.
    auto const value = error_ ? 0.0 : parseDouble(number);
    if (!value)
        fail("the number is too large");
    return value.value_or(0);
}

// Reads a string. Without a destination it is only validated.
bool Reader::scanText(std::string* decoded)
{
    // The position must be at the opening quote, which callers make sure of with next().
    ++at_; // the quote
    std::size_t run = at_;
    // Characters between escapes are copied in one piece, from run up to the current position.
    auto const flush = [&] {
        if (decoded)
            decoded->append(text_, run, at_ - run);
    };
    auto const hexDigits = [&]() -> std::optional<char32_t> {
        std::uint16_t unit = 0;
        auto const digits = text_.substr(std::min(at_, text_.size()), 4);
        auto const [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), unit, 16);
        // All four characters must be digits: for 12G4 the conversion succeeds but stops after
        // two, which only the end pointer shows.
        if (digits.size() != 4 || error != std::errc() || end != digits.data() + 4)
            return std::nullopt;
        at_ += 4;
        return unit;
    };

    for (;;) {
        // The cast matters where char is signed: bytes from 0x80 up would be negative and would
        // pass for control characters.
        while (at_ < text_.size() && text_[at_] != '"' && text_[at_] != '\\'
            && static_cast<unsigned char>(text_[at_]) >= 0x20)
            ++at_;
        if (at_ >= text_.size() || static_cast<unsigned char>(text_[at_]) < 0x20) {
            syntaxError("the end of the text");
            return false;
        }
        flush();
        // Steps over the quote or the backslash. After a backslash the position is at the letter
        // of the escape.
        if (text_[at_++] == '"')
            return true;

        constexpr std::string_view names = "\"\\/bfnrt";
        constexpr std::string_view meanings = "\"\\/\b\f\n\r\t";
        char const escape = at_ < text_.size() ? text_[at_] : '\0';
        // Both lists have the same order: n is at index 5 in names, and index 5 of meanings is the
        // line feed.
        if (auto const which = names.find(escape); escape != '\0' && which != std::string_view::npos) {
            ++at_;
            if (decoded)
                *decoded += meanings[which];
        } else if (escape == 'u') {
            ++at_;
            auto unit = hexDigits();
            if (!unit) {
                syntaxError("four hexadecimal digits");
                return false;
            }
            char32_t character = *unit;
            if (character >= 0xD800 && character < 0xDC00 && text_.substr(at_, 2) == "\\u") {
                auto const before = at_;
                at_ += 2;
                auto const low = hexDigits();
                // Two halves form one character: for D83D and DE00 the sum is 0x10000 + 0xF400 +
                // 0x200 = 0x1F600.
                if (low && *low >= 0xDC00 && *low < 0xE000)
                    character = 0x10000 + ((character - 0xD800) << 10) + (*low - 0xDC00);
                else
                    at_ = before; // unpaired surrogate: the next escape is read separately
            }
            // A half without its partner can't be encoded in UTF-8, so it becomes the replacement
            // character.
            if (character >= 0xD800 && character < 0xE000)
                character = 0xFFFD;
            if (decoded)
                text::appendCharacter(*decoded, character);
        } else {
            syntaxError("an escape");
            return false;
        }
        run = at_;
    }
}

std::string Reader::readText()
{
    if (auto const kind = next(); kind != Kind::Text) {
        kind == Kind::Nothing ? syntaxError("a value") : fail("expected a text");
        return {};
    }
    std::string decoded;
    if (!scanText(&decoded))
        return {};
    // scanText() copies bytes from 0x80 up unchecked, so broken UTF-8 is repaired here.
    return text::toValidUtf8(std::move(decoded));
}

// After a failure more() returns false at once, so a loop that starts with enter() runs no
// iteration.
void Reader::enter(char bracket)
{
    auto const wanted = bracket == '[' ? Kind::List : Kind::Map;
    if (auto const kind = next(); kind != wanted) {
        kind == Kind::Nothing ? syntaxError("a value")
                              : fail(bracket == '[' ? "expected a list" : "expected an object");
        return;
    }
    if (++depth_ > depthLimit_) {
        fail("nested too deeply");
        return;
    }
    ++at_;
    // One flag serves all levels. By the time an inner container ends, more() has already cleared
    // it, and the outer one is past its first element.
    first_ = true;
}

bool Reader::more(char bracket)
{
    skipSpace();
    if (error_)
        return false;
    // For [1,2] the first call returns true without a comma, the second takes the comma, and the
    // third takes the bracket and returns false.
    bool const first = std::exchange(first_, false);
    if (at_ < text_.size() && text_[at_] == bracket) {
        ++at_;
        --depth_;
        return false;
    }
    countValues(1);
    if (error_ || first)
        return !error_;
    if (at_ >= text_.size() || text_[at_] != ',') {
        syntaxError(bracket == ']' ? "a comma or the end of the list" : "a comma or the end of the object");
        return false;
    }
    // The bracket is not looked for again after the comma, so in [1,] the read of the next element
    // meets it and fails.
    ++at_;
    return true;
}

std::string Reader::readKey()
{
    if (next() != Kind::Text) {
        syntaxError("a key in quotes");
        return {};
    }
    std::string key = readText();
    // Only the start is kept for error messages, so that a huge key does not end up in them.
    key_.assign(key, 0, 200);
    skipSpace();
    if (!error_ && (at_ >= text_.size() || text_[at_] != ':'))
        syntaxError("a colon");
    ++at_;
    return key;
}

Time Reader::readTime()
{
    auto const written = readText();
    // The unset time is read as Time {}, and Writer::time() turns that back into the same text.
    if (failed() || written == unsetTime)
        return {};
    auto const time = parseRfc3339(written);
    if (!time)
        fail("expected an RFC 3339 time");
    return time.value_or(Time {});
}

// Calls itself for nested values, so the depth limit that enter() checks also bounds the use of
// the stack.
Value Reader::readValue()
{
    switch (next()) {
    case Kind::Null:
        scanWord("null");
        return {};
    case Kind::Boolean:
        return readBoolean();
    case Kind::Text:
        return readText();
    case Kind::Number: {
        auto const number = scanNumber();
        if (error_)
            return {};
        if (isInteger(number)) {
            // The smallest fitting type is tried first: 5 is stored as signed,
            // 18446744073709551615 as unsigned, and 18446744073709551616 falls through to double.
            if (auto const value = text::toNumber<std::int64_t>(number))
                return *value;
            if (auto const value = text::toNumber<std::uint64_t>(number))
                return *value;
        }
        auto const value = parseDouble(number);
        if (!value)
            fail("the number is too large");
        return value.value_or(0);
    }
    case Kind::List: {
        Array elements;
        for (enter('['); more(']');)
            elements.push_back(readValue());
        return elements;
    }
    case Kind::Map: {
        Object members;
        for (enter('{'); more('}');) {
            // The key is read in a statement of its own, because the order in which arguments are
            // evaluated is not fixed. When a key occurs twice, the last value wins.
            auto key = readKey();
            members.insert_or_assign(std::move(key), readValue());
        }
        return members;
    }
    case Kind::Nothing:
        break;
    }
    syntaxError("a value");
    return {};
}

void Reader::skipScalar()
{
    switch (next()) {
    case Kind::Text:
        scanText(nullptr);
        return;
    case Kind::Number:
        scanNumber();
        return;
    case Kind::Null:
        scanWord("null");
        return;
    case Kind::Boolean:
        readBoolean();
        return;
    default:
        return syntaxError("a value");
    }
}

// Does not store the key, so a later error still names the last key that readKey() returned.
void Reader::skipKey()
{
    if (next() != Kind::Text)
        return syntaxError("a key in quotes");
    scanText(nullptr);
    skipSpace();
    if (!error_ && (at_ >= text_.size() || text_[at_] != ':'))
        syntaxError("a colon");
    ++at_;
}

// Iterative, with one byte per nesting level, so that a reader without a depth limit cannot overflow the stack.
std::string_view Reader::skipValue()
{
    skipSpace();
    auto const start = at_;
    std::string closing; // the expected closing brackets, innermost last
    // For {"a":[1]} the first pass enters the object and skips the key, the second enters the
    // list, and the third skips the 1. Then more() fails for the list and for the object, which
    // empties the brackets and ends the loop.
    do {
        if (auto const kind = next(); kind == Kind::List || kind == Kind::Map) {
            enter(text_[at_]);
            closing += kind == Kind::List ? ']' : '}';
        } else {
            skipScalar();
        }
        // Leaves each container that ends here. After an error more() is false at each level, so
        // the loop ends then as well.
        while (!closing.empty() && !more(closing.back()))
            closing.pop_back();
        if (closing.ends_with('}'))
            skipKey();
    } while (!closing.empty());
    // The result is a view of the original text, without the white space around the value.
    return error_ ? std::string_view() : text_.substr(start, at_ - start);
}

Result<> Reader::finish()
{
    skipSpace();
    if (!error_ && at_ < text_.size())
        syntaxError("nothing after the value");
    // Unlike finishFirst(), which allows more text to follow, this has required the rest to be
    // blank.
    return finishFirst();
}

Result<> Reader::finishFirst() const
{
    if (error_)
        return zelvik::fail(*error_);
    return {};
}

// ---- Writer

void Writer::separate()
{
    // The first element in a container gets no comma, the later ones do.
    if (!std::exchange(empty_, false))
        out_ += ',';
    if (layout_.indented)
        out_.append("\n").append(std::size_t(depth_) * 2, ' ');
}

void Writer::open(char bracket)
{
    out_ += bracket;
    ++depth_;
    empty_ = true;
}

void Writer::close(char bracket)
{
    --depth_;
    // An empty container stays on one line, as in []. Clearing the flag also tells the enclosing
    // container that it now has an element.
    if (!std::exchange(empty_, false) && layout_.indented)
        out_.append("\n").append(std::size_t(depth_) * 2, ' ');
    out_ += bracket;
}

void Writer::element()
{
    separate();
}

void Writer::key(std::string_view key)
{
    separate();
    string(key);
    out_ += layout_.indented ? ": " : ":";
}

void Writer::null()
{
    out_ += "null";
}
void Writer::boolean(bool value)
{
    out_ += value ? "true" : "false";
}
void Writer::integer(std::int64_t value)
{
    fmt::format_to(std::back_inserter(out_), "{}", value);
}
void Writer::unsignedInteger(std::uint64_t value)
{
    fmt::format_to(std::back_inserter(out_), "{}", value);
}
void Writer::text(std::string_view value)
{
    string(value);
}

void Writer::number(double value)
{
    // JSON has no spelling for infinity or NaN.
    if (!std::isfinite(value))
        return null();
    auto const size = std::abs(value);
    // Sizes from 1e-6 to below 1e21 are written out, others get an exponent: 0.5 stays 0.5, while
    // 1e21 becomes 1e+21. The limits also keep the result well within 64 characters.
    bool const plain = size == 0 || (size >= 1e-6 && size < 1e21);
    char digits[64];
    auto const end = std::to_chars(
        digits, std::end(digits), value, plain ? std::chars_format::fixed : std::chars_format::scientific);
    out_.append(digits, end.ptr);
}

void Writer::string(std::string_view value)
{
    auto const& isPlain = layout_.escapeMarkup ? plainWithoutMarkup : plain;
    out_ += '"';
    std::size_t run = 0; // start of the bytes that are copied unchanged
    for (std::size_t at = 0; at < value.size();) {
        if (isPlain[static_cast<unsigned char>(value[at])]) {
            ++at;
            continue;
        }
        auto rest = value.substr(at);
        char32_t const c = text::takeCharacter(rest);
        auto const next = value.size() - rest.size();
        // A replacement character that took one byte stands for a broken byte and is written as an
        // escape. A genuine U+FFFD is three bytes long and is copied.
        bool const invalid = c == 0xFFFD && next == at + 1;
        // Older JavaScript treats U+2028 and U+2029 as line breaks, even inside a string.
        if (c >= 0x80 && !invalid && c != 0x2028 && c != 0x2029) {
            // The run is not closed here, so the character is copied together with its neighbours.
            at = next;
            continue;
        }
        out_.append(value, run, at - run);
        run = at = next;
        constexpr std::string_view characters = "\"\\\b\f\n\r\t";
        constexpr std::string_view names = "\"\\bfnrt";
        if (auto const which = c < 0x80 ? characters.find(static_cast<char>(c)) : std::string_view::npos;
            which != std::string_view::npos)
            (out_ += '\\') += names[which];
        else
            fmt::format_to(std::back_inserter(out_), "\\u{:04x}", static_cast<unsigned>(c));
    }
    out_.append(value, run).append("\"");
}

void Writer::time(Time value)
{
    text(value == Time {} ? std::string(unsetTime) : formatRfc3339(value));
}

void Writer::localTime(Time value)
{
    // The unset time goes through time(), so that its text does not depend on the local zone.
    if (value == Time {})
        time(value);
    else
        text(formatLocalRfc3339(value));
}

// The text is already valid JSON, so only white space, markup characters and invalid UTF-8 change.
void Writer::raw(std::string_view json)
{
    json = text::trim(json);
    if (json.empty())
        return null();
    // The repaired text passes this check, so the call is repeated only once.
    if (!text::isValidUtf8(json))
        return raw(text::toValidUtf8(std::string(json)));
    for (std::size_t at = 0; at < json.size(); ++at) {
        switch (char const c = json[at]) {
        case '"': {
            auto const start = at++;
            // A backslash skips the character after it, so an escaped quote does not end the
            // string. Strings are handled whole, because brackets and commas inside them have no
            // meaning.
            while (at < json.size() && json[at] != '"')
                at += json[at] == '\\' ? 2 : 1;
            for (char const inner : json.substr(start, at + 1 - start)) {
                if (layout_.escapeMarkup && (inner == '<' || inner == '>' || inner == '&'))
                    fmt::format_to(std::back_inserter(out_), "\\u{:04x}", inner);
                else
                    out_ += inner;
            }
            break;
        }
        case '{':
        case '[':
            open(c);
            // The source has no comma before a first element, so its line break is written here.
            // The look ahead leaves empty containers without one.
            if (auto const next = json.find_first_not_of(" \t\r\n", at + 1);
                next != std::string_view::npos && json[next] != '}' && json[next] != ']')
                separate();
            break;
        case '}':
        case ']':
            close(c);
            break;
        case ',':
            // The source comma is not copied: separate() writes it, together with the line break
            // and indentation.
            separate();
            break;
        case ':':
            out_ += layout_.indented ? ": " : ":";
            break;
        default:
            if (!isBlank(c))
                out_ += c;
        }
    }
}

void Writer::value(Value const& value)
{
    struct Visitor {
        Writer& writer;
        void operator()(std::nullptr_t) const { writer.null(); }
        void operator()(bool v) const { writer.boolean(v); }
        void operator()(std::int64_t v) const { writer.integer(v); }
        void operator()(std::uint64_t v) const { writer.unsignedInteger(v); }
        void operator()(double v) const { writer.number(v); }
        void operator()(std::string const& v) const { writer.text(v); }
        void operator()(Raw const& v) const { writer.raw(v.text); }
        void operator()(Array const& v) const { write(writer, v); }
        // No element() is needed before the member, because key() has already written the comma.
        // Nested values come back through value().
        void operator()(Object const& v) const
        {
            writer.open('{');
            for (auto const& [key, member] : v) {
                writer.key(key);
                writer.value(member);
            }
            writer.close('}');
        }
    };
    std::visit(Visitor { *this }, value.data_);
}

} // namespace zelvik::json
