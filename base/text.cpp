/*
 * Inspects, cuts, converts and escapes UTF-8 text. Functions that care about characters go through
 * decode(), which consumes at least one byte of a non-empty text even when that byte is invalid,
 * so their loops end on any input. Those that look only for ASCII or for given byte sequences work
 * on the bytes directly. Functions that return a string_view return a part of their argument,
 * whose storage must outlive the result. Nothing here keeps state between calls except the locale
 * table for lowercasing.
 */
#include "base/text.h"

#include <algorithm>
#include <cwctype>
#include <fmt/core.h>

namespace zelvik::text {

namespace {

// Text may also contain a correctly encoded U+FFFD, so only Decoded::valid tells an invalid byte
// from a real one.
constexpr char32_t replacement = 0xFFFD;

// Leaves bytes from 0x80 up alone, so multi-byte characters survive a bytewise pass, and does not
// depend on the locale.
char lower(char c)
{
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c;
}

struct Decoded {
    char32_t character;
    std::size_t length;
    bool valid;
};

// Decodes the first character of a non-empty text. Overlong forms, surrogates and truncated sequences are invalid and
// have length 1.
Decoded decode(std::string_view text)
{
    auto const byte = [&](std::size_t i) { return static_cast<unsigned char>(text[i]); };
    // The bounds check makes a sequence that is cut off by the end of the text fall through to the
    // invalid result.
    auto const continues = [&](std::size_t i) { return i < text.size() && (byte(i) & 0xC0) == 0x80; };
    unsigned char const first = byte(0);
    if (first < 0x80)
        return { first, 1, true };
    // 0xC0 and 0xC1 are left out because they could only encode values below 0x80. For C3 A9 the
    // result is 3 << 6 | 0x29, which is 0xE9 (é).
    if (first >= 0xC2 && first <= 0xDF && continues(1))
        return { char32_t(first & 0x1F) << 6 | (byte(1) & 0x3F), 2, true };
    if ((first & 0xF0) == 0xE0 && continues(1) && continues(2)) {
        char32_t const c = char32_t(first & 0x0F) << 12 | char32_t(byte(1) & 0x3F) << 6 | (byte(2) & 0x3F);
        // Values below 0x800 fit in two bytes and are overlong here; 0xD800 to 0xDFFF are the
        // surrogates.
        if (c >= 0x800 && (c < 0xD800 || c > 0xDFFF))
            return { c, 3, true };
    }
    if ((first & 0xF8) == 0xF0 && continues(1) && continues(2) && continues(3)) {
        char32_t const c = char32_t(first & 0x07) << 18 | char32_t(byte(1) & 0x3F) << 12 | char32_t(byte(2) & 0x3F) << 6
            | (byte(3) & 0x3F);
        // The lower bound rejects overlong forms, the upper one values beyond the last code point.
        if (c >= 0x10000 && c <= 0x10FFFF)
            return { c, 4, true };
    }
    return { replacement, 1, false };
}

// The offset of the first invalid byte, or the size if there is none.
std::size_t validLength(std::string_view text)
{
    std::size_t at = 0;
    while (at < text.size()) {
        // Skips the full decoding for ASCII.
        if (static_cast<unsigned char>(text[at]) < 0x80) {
            ++at;
            continue;
        }
        auto const next = decode(text.substr(at));
        if (!next.valid)
            break;
        at += next.length;
    }
    return at;
}

} // namespace

bool isSpace(char32_t c)
{
    return (c >= 0x09 && c <= 0x0D) || c == ' ' || c == 0x85 || c == 0xA0 || c == 0x1680 || (c >= 0x2000 && c <= 0x200A)
        || c == 0x2028 || c == 0x2029 || c == 0x202F || c == 0x205F || c == 0x3000;
}

std::string_view trim(std::string_view text)
{
    while (!text.empty()) {
        auto const first = decode(text);
        if (!isSpace(first.character))
            break;
        text.remove_prefix(first.length);
    }
    while (!text.empty()) {
        // Steps back over at most three continuation bytes to where the last character could
        // start.
        std::size_t start = text.size() - 1;
        while (start > 0 && text.size() - start < 4 && (static_cast<unsigned char>(text[start]) & 0xC0) == 0x80)
            --start;
        auto const last = decode(text.substr(start));
        // If the decoded character does not reach the end, the text ends in a stray byte, which is
        // no white space. For "a\x80" start is 0 and the length 1, not 2, so the byte stays.
        if (start + last.length != text.size() || !isSpace(last.character))
            break;
        text.remove_suffix(last.length);
    }
    return text;
}

std::string_view trimRight(std::string_view text, std::string_view characters)
{
    auto const last = text.find_last_not_of(characters);
    return last == std::string_view::npos ? std::string_view() : text.substr(0, last + 1);
}

std::string firstNonBlank(std::initializer_list<std::string_view> texts)
{
    auto const* const found = std::ranges::find_if_not(texts, isBlank);
    return std::string(found == texts.end() ? "" : trim(*found));
}

bool isBlank(std::string_view text)
{
    return trim(text).empty();
}

bool isOneOf(std::string_view text, std::initializer_list<std::string_view> values)
{
    return std::ranges::find(values, text) != values.end();
}

bool containsAny(std::string_view text, std::initializer_list<std::string_view> phrases)
{
    return std::ranges::any_of(phrases, [&](std::string_view phrase) { return text.contains(phrase); });
}

bool isUUID(std::string_view text)
{
    if (text.size() != 36)
        return false;
    // Hyphens must stand at exactly these four offsets; hex digits may have either case.
    for (std::size_t at = 0; at < text.size(); ++at) {
        bool const isHyphen = at == 8 || at == 13 || at == 18 || at == 23;
        if (isHyphen ? text[at] != '-' : !std::isxdigit(static_cast<unsigned char>(text[at])))
            return false;
    }
    return true;
}

bool isAlphanumericOr(std::string_view text, std::string_view others)
{
    return std::ranges::all_of(text, [&](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || others.contains(c);
    });
}

std::string toLower(std::string_view text)
{
    std::string result(text);
    std::ranges::transform(result, result.begin(), lower);
    return result;
}

// The table is created once, on first use, and kept. If the system lacks that locale, newlocale()
// returns null and the characters pass through unchanged. Invalid bytes come out as U+FFFD.
std::string toLowerUnicode(std::string_view text)
{
    // Independent of the system's locale.
    static locale_t const table = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    std::string result;
    while (!text.empty()) {
        char32_t const character = takeCharacter(text);
        appendCharacter(
            result, table ? static_cast<char32_t>(towlower_l(static_cast<wint_t>(character), table)) : character);
    }
    return result;
}

bool equalsIgnoringCase(std::string_view a, std::string_view b)
{
    return std::ranges::equal(a, b, {}, lower, lower);
}

std::vector<std::string_view> split(std::string_view text, char separator)
{
    std::vector<std::string_view> pieces;
    for (;;) {
        auto const end = text.find(separator);
        // Without a further separator end is npos, and substr() takes all that is left. A
        // separator at the end of the text therefore gives a last empty piece.
        pieces.push_back(text.substr(0, end));
        if (end == std::string_view::npos)
            return pieces;
        text.remove_prefix(end + 1);
    }
}

std::string join(std::vector<std::string> const& pieces, std::string_view separator)
{
    std::string result;
    for (auto const& piece : pieces) {
        // Compares addresses, not contents, so a later piece that equals the first still gets its
        // separator.
        if (&piece != &pieces.front())
            result += separator;
        result += piece;
    }
    return result;
}

std::string withSingleSpaces(std::string_view text)
{
    std::string result;
    // Trimming first means that no blank can end up at the start or the end of the result; in
    // between, a blank is added only if the result does not already end in one.
    for (text = trim(text); !text.empty();) {
        if (auto const character = takeCharacter(text); !isSpace(character))
            appendCharacter(result, character);
        else if (!result.ends_with(' '))
            result += ' ';
    }
    return result;
}

std::string replaceAll(std::string text, std::string_view what, std::string_view with)
{
    // An empty pattern would match at every position without moving done forward, and the loop
    // would not end.
    if (what.empty())
        return text;
    std::string result;
    std::size_t done = 0;
    // The search resumes behind the match, so inserted text is not searched again: "aaa" with "aa"
    // replaced by "b" gives "ba".
    for (auto at = text.find(what); at != std::string::npos; at = text.find(what, done)) {
        result.append(text, done, at - done).append(with);
        done = at + what.size();
    }
    // The pattern is not empty, so done is still 0 only if nothing matched.
    if (done == 0)
        return text;
    return result.append(text, done);
}

std::size_t characterCount(std::string_view text)
{
    std::size_t count = 0;
    for (; !text.empty(); ++count)
        text.remove_prefix(decode(text).length);
    return count;
}

std::string_view firstCharacters(std::string_view text, std::size_t count)
{
    std::size_t end = 0;
    for (; count > 0 && end < text.size(); --count)
        end += decode(text.substr(end)).length;
    return text.substr(0, end);
}

std::string_view firstBytes(std::string_view text, std::size_t count)
{
    if (text.size() <= count)
        return text;
    // A character that the cut would split starts at most three bytes before it.
    for (std::size_t start = count; start + 4 > count && start > 0;) {
        // Walks back from the cut to the nearest byte that starts a valid character. For "aé" and
        // a count of 2, é starts at 1 and would end at 3, so the cut moves to 1. If the character
        // ends at or before the cut, the bytes after it are invalid ones and the cut stays.
        --start;
        auto const character = decode(text.substr(start));
        if (character.valid)
            return text.substr(0, start + character.length > count ? start : count);
    }
    // Only invalid bytes precede the cut, so there is no character to split.
    return text.substr(0, count);
}

bool isValidUtf8(std::string_view text)
{
    return validLength(text) == text.size();
}

std::string toValidUtf8(std::string text)
{
    auto done = validLength(text);
    if (done == text.size())
        return text;
    // The valid start is copied in one go; only the rest is decoded character by character.
    std::string result(text, 0, done);
    std::string_view rest(text);
    rest.remove_prefix(done);
    while (!rest.empty())
        appendCharacter(result, takeCharacter(rest));
    return result;
}

// The inverse of decode(). The value decides the length alone, so the caller must pass a code
// point that is no surrogate. U+00E9 becomes 0xC0 | 3 and 0x80 | 0x29, that is C3 A9.
void appendCharacter(std::string& text, char32_t c)
{
    if (c < 0x80) {
        text += static_cast<char>(c);
    } else if (c < 0x800) {
        text += static_cast<char>(0xC0 | c >> 6);
        text += static_cast<char>(0x80 | (c & 0x3F));
    } else if (c < 0x10000) {
        text += static_cast<char>(0xE0 | c >> 12);
        text += static_cast<char>(0x80 | (c >> 6 & 0x3F));
        text += static_cast<char>(0x80 | (c & 0x3F));
    } else {
        text += static_cast<char>(0xF0 | c >> 18);
        text += static_cast<char>(0x80 | (c >> 12 & 0x3F));
        text += static_cast<char>(0x80 | (c >> 6 & 0x3F));
        text += static_cast<char>(0x80 | (c & 0x3F));
    }
}

char32_t takeCharacter(std::string_view& text)
{
    auto const first = decode(text);
    text.remove_prefix(first.length);
    return first.character;
}

std::string quote(std::string_view text)
{
    std::string result = "\"";
    while (!text.empty()) {
        auto const next = decode(text);
        auto const bytes = text.substr(0, next.length);
        text.remove_prefix(next.length);
        char32_t const c = next.character;
        // Must be tested first: the character of an invalid byte is U+FFFD, which would otherwise
        // reach the last branch and copy the raw byte to the output.
        if (!next.valid)
            result += fmt::format("\\x{:02x}", static_cast<unsigned char>(bytes[0]));
        else if (c == '"' || c == '\\')
            (result += '\\') += static_cast<char>(c);
        else if (c == '\n')
            result += "\\n";
        else if (c == '\r')
            result += "\\r";
        else if (c == '\t')
            result += "\\t";
        else if (c < 0x20 || c == 0x7F)
            result += fmt::format("\\x{:02x}", static_cast<unsigned>(c));
        else if ((c >= 0x80 && c < 0xA0) || (c != ' ' && isSpace(c)))
            result += fmt::format("\\u{:04x}", static_cast<unsigned>(c));
        else
            result += bytes;
    }
    return result += '"';
}

std::string abbreviate(std::string_view text, std::size_t limit)
{
    // The limit does not include the dots, so the result can be three bytes longer.
    auto const start = firstBytes(text, limit);
    return std::string(start) + (start.size() < text.size() ? "..." : "");
}

std::string ellipsize(std::string_view text, std::size_t limit)
{
    auto const start = firstCharacters(text, limit);
    // With a limit of three or less there is no room for both text and dots, so the text is just
    // cut.
    if (start.size() == text.size() || limit <= 3)
        return std::string(start);
    return std::string(firstCharacters(text, limit - 3)) + "...";
}

std::string hex(std::string_view bytes)
{
    constexpr std::string_view digits = "0123456789abcdef";
    std::string result;
    result.reserve(bytes.size() * 2);
    // The unsigned type keeps the shifted value between 0 and 15; a signed char could give a
    // negative index.
    for (unsigned char const byte : bytes) {
        result += digits[byte >> 4];
        result += digits[byte & 15];
    }
    return result;
}

std::string_view firstLine(std::string_view text)
{
    return trim(text.substr(0, text.find('\n')));
}

std::string_view tailLines(std::string_view text, std::size_t count)
{
    text = trimRight(text, "\n");
    // Each round moves begin back to the previous line break. "a\nb\r\nc" with a count of 2 gives
    // 4, then 1, and the result starts at 2. If the breaks run out, the whole text has no more
    // lines than wanted.
    auto begin = text.size();
    for (; count > 0; --count) {
        begin = text.substr(0, begin).rfind('\n');
        if (begin == std::string_view::npos)
            return text;
    }
    // With a count of 0 begin is still the size, and begin + 1 would be out of range for substr().
    return text.substr(std::min(begin + 1, text.size()));
}

} // namespace zelvik::text
