// Text as bytes of UTF-8, and the few operations that everybody needs on it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik::text {

// Without the Unicode white space at both ends.
std::string_view trim(std::string_view);
std::string_view trimRight(std::string_view text, std::string_view characters); // "/" takes every trailing slash

bool isBlank(std::string_view); // empty, or only white space
bool isOneOf(std::string_view text, std::initializer_list<std::string_view> values);

// Whether every character is an ASCII letter, an ASCII digit or one of the others. True for the empty text.
bool isAlphanumericOr(std::string_view text, std::string_view others);

// ASCII letters only; all else stays.
std::string toLower(std::string_view);
bool equalsIgnoringCase(std::string_view, std::string_view);

// Letters of every alphabet, as a reader would compare names.
std::string toLowerUnicode(std::string_view);

std::vector<std::string_view> split(std::string_view text, char separator); // "" gives one empty piece
std::string join(std::vector<std::string> const& pieces, std::string_view separator);
std::string replaceAll(std::string text, std::string_view what, std::string_view with);

// Characters are Unicode code points. An invalid byte counts as one.
std::size_t characterCount(std::string_view);
std::string_view firstCharacters(std::string_view text, std::size_t count);
std::string_view firstBytes(std::string_view text, std::size_t count); // at most; never splits a character

// Whole and valid UTF-8: every invalid byte becomes U+FFFD. repair() copies only when it must.
bool isValidUtf8(std::string_view);
std::string toValidUtf8(std::string);
void appendCharacter(std::string& text, char32_t character);

// Takes one character off the front; an invalid byte gives U+FFFD. The text must not be empty.
char32_t takeCharacter(std::string_view& text);

bool isSpace(char32_t); // Unicode White_Space

// In double quotes, with quotes, backslashes and unprintable characters escaped: for logs and messages.
std::string quote(std::string_view);

std::string hex(std::string_view bytes); // lowercase

} // namespace zelvik::text
