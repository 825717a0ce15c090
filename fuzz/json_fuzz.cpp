#include "base/json.h"
#include "base/text.h"
#include "fuzz/fuzz.h"

#include <algorithm>

namespace zelvik::fuzz {

namespace {

// Like ==, except that a real equals the same whole number: 2.0 is written as 2.
bool same(json::Value const& first, json::Value const& second)
{
    if (first.array() && second.array())
        return std::ranges::equal(*first.array(), *second.array(), same);
    if (first.object() && second.object()) {
        return std::ranges::equal(*first.object(), *second.object(),
            [](auto const& a, auto const& b) { return a.first == b.first && same(a.second, b.second); });
    }
    bool const isReal = first.number() && !first.integer() && !first.unsignedInteger();
    return isReal ? first.number() == second.number() : first == second;
}

void testAsString(std::string_view input)
{
    auto const decoded = json::decode<std::string>(json::encode(input));
    require(decoded.has_value(), "any bytes can be written as a string");
    requireEqual(*decoded, text::toValidUtf8(std::string(input)), "a string survives a round trip");
}

void testAsDocument(std::string_view input)
{
    auto const value = json::decode(input);
    auto const raw = json::decode<json::Raw>(input);
    if (!value)
        return;
    require(raw.has_value(), "a value that can be read can also be skipped");

    for (auto const& output : { json::encode(*value), json::encode(*value, { .indented = true, .escapeMarkup = false }),
             json::encode(*raw) }) {
        require(text::isValidUtf8(output), "the output is valid UTF-8");
        auto const decoded = json::decode(output);
        require(decoded && same(*value, *decoded), "a value survives a round trip");
    }
}

} // namespace

void testInput(std::string_view input)
{
    testAsString(input);
    testAsDocument(input);
}

} // namespace zelvik::fuzz
