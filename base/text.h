// Common operations on UTF-8 strings.
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik::text {

// Removes Unicode white space from both ends.
std::string_view trim(std::string_view);
std::string_view trimRight(std::string_view text, std::string_view characters); // "/" removes all trailing slashes

bool isBlank(std::string_view); // empty, or only white space
bool isOneOf(std::string_view text, std::initializer_list<std::string_view> values);
std::string firstNonBlank(std::initializer_list<std::string_view> texts); // trimmed; empty if all are blank
bool containsAny(std::string_view text, std::initializer_list<std::string_view> phrases);
bool isUUID(std::string_view); // with hyphens

// Whether every character is an ASCII letter, an ASCII digit or one of the others. True for the empty text.
bool isAlphanumericOr(std::string_view text, std::string_view others);

// These affect ASCII letters only.
std::string toLower(std::string_view);
bool equalsIgnoringCase(std::string_view, std::string_view);

// Lowercases the letters of all alphabets.
std::string toLowerUnicode(std::string_view);

std::vector<std::string_view> split(std::string_view text, char separator); // "" gives one empty piece
std::string join(std::vector<std::string> const& pieces, std::string_view separator);
std::string withSingleSpaces(std::string_view); // trims, and replaces each run of white space by one blank
std::string replaceAll(std::string text, std::string_view what, std::string_view with);

// Characters are Unicode code points. An invalid byte counts as one.
std::size_t characterCount(std::string_view);
std::string_view firstCharacters(std::string_view text, std::size_t count);
std::string_view firstBytes(std::string_view text, std::size_t count); // at most; never splits a character

// toValidUtf8() replaces every invalid byte with U+FFFD, and copies only if there is one.
bool isValidUtf8(std::string_view);
std::string toValidUtf8(std::string);
void appendCharacter(std::string& text, char32_t character);

// Removes and returns the first character; an invalid byte gives U+FFFD. The text must not be empty.
char32_t takeCharacter(std::string_view& text);

bool isSpace(char32_t); // Unicode White_Space

// In double quotes, with quotes, backslashes and unprintable characters escaped: for logs and messages.
std::string quote(std::string_view);

// At most `limit` bytes of the text, followed by "..." if it is longer. For outside input that is repeated in a
// message.
std::string abbreviate(std::string_view text, std::size_t limit = 1024);

// At most `limit` characters. If the text is cut and the limit is above three, the last three are "...".
std::string ellipsize(std::string_view text, std::size_t limit);

std::string hex(std::string_view bytes); // lowercase

std::string_view firstLine(std::string_view);                    // trimmed
std::string_view tailLines(std::string_view, std::size_t count); // the last lines, without line breaks at the end

} // namespace zelvik::text
