/*
 * Pins down how values, records and times are written as JSON and read back, and what decoding
 * refuses. Range and Document list their members in a static table that encoding and decoding
 * follow. The tests compare exact output and error texts, so a changed message or field order
 * shows up here.
 */
#include "base/json.h"

#include <gtest/gtest.h>
#include <limits>

namespace zelvik::json {
namespace {

struct Range {
    std::string name;
    std::int64_t minimum = 0;
    static constexpr auto fields = json::fields(field("name", &Range::name), optional("minimum", &Range::minimum));
};

// A member listed with field() is written even when empty, as "ranges":[] is; one listed with
// optional() is left out when it is zero, unset or empty.
struct Document {
    std::uint64_t id = 0;
    std::uint8_t level = 0;
    std::optional<Range> range;
    std::vector<Range> ranges;
    std::map<std::string, std::string> labels;
    Raw extra;
    static constexpr auto fields = json::fields(field("id", &Document::id), optional("level", &Document::level),
        optional("range", &Document::range), field("ranges", &Document::ranges), optional("labels", &Document::labels),
        optional("extra", &Document::extra));
};

TEST(JsonRecord, KeepsFieldOrderAndOmitsEmptyOptionals)
{
    EXPECT_EQ(encode(Document {}), R"({"id":0,"ranges":[]})");

    Document document {
        .id = 18446744073709551615u, .ranges = { { "a", 1 }, { "", 0 } }, .extra = { "{ \"z\" : [1, 2.0] }" }
    };
    EXPECT_EQ(encode(document),
        R"({"id":18446744073709551615,"ranges":[{"name":"a","minimum":1},{"name":""}],"extra":{"z":[1,2.0]}})");
    EXPECT_EQ(encode(document, { .indented = true }), R"({
  "id": 18446744073709551615,
  "ranges": [
    {
      "name": "a",
      "minimum": 1
    },
    {
      "name": ""
    }
  ],
  "extra": {
    "z": [
      1,
      2.0
    ]
  }
})");
}

TEST(JsonRecord, WritesEmptyRawAsNull)
{
    // In a record an empty optional Raw is left out, but here it has to hold its place.
    EXPECT_EQ(encode(Object { { "a", Raw {} }, { "b", Array { Raw {}, 1 } } }), R"({"a":null,"b":[null,1]})");
}

TEST(JsonTime, IsRfc3339InUtcAndHasAFormForUnset)
{
    // 10:00 at +01:00 is 09:00 in UTC, and the fraction .250 loses its last zero.
    EXPECT_EQ(encode(decode<Time>(R"("2026-03-14T10:00:00.250+01:00")").value()), R"("2026-03-14T09:00:00.25Z")");
    EXPECT_EQ(encode(Time {}), R"("0001-01-01T00:00:00Z")");
    EXPECT_EQ(decode<Time>(encode(Time {})).value(), Time {});
    EXPECT_FALSE(decode<Time>(R"("yesterday")"));
    EXPECT_FALSE(decode<Time>("5"));

    auto const local = decode<LocalTime>(R"("2026-03-14T10:00:00+01:00")").value();
    // POSIX counts offsets westwards, so -5:45 lies east of Greenwich and 09:00 UTC becomes 14:45.
    // TZ belongs to the whole process: it stays at UTC0 for tests that run afterwards.
    setenv("TZ", "EAST-5:45", 1);
    tzset();
    EXPECT_EQ(encode(local), R"("2026-03-14T14:45:00+05:45")");
    setenv("TZ", "UTC0", 1);
    tzset();
    EXPECT_EQ(encode(LocalTime {}), R"("0001-01-01T00:00:00Z")");
}

TEST(JsonRecord, IgnoresKeyCaseUnknownKeysAndNull)
{
    // "name" and "Name" set the same field, and the later one wins. Raw keeps the spaces within
    // its value, which encode() would drop.
    auto const document = decode<Document>(
        R"( { "ID": 7, "unknown": {"a":[1]}, "range": null, "ranges": [{"name":"x","Name":"y"}], "labels":{"k":"v"}, "extra": [ 1 ] } )");
    ASSERT_TRUE(document) << document.error().text();
    EXPECT_EQ(document->id, 7u);
    EXPECT_FALSE(document->range);
    EXPECT_EQ(document->ranges.at(0).name, "y");
    EXPECT_EQ(document->labels.at("k"), "v");
    EXPECT_EQ(document->extra.text, "[ 1 ]");
}

TEST(JsonRecord, NamesTheKeyInErrors)
{
    // The limit comes from the field's type: 256 is one more than a std::uint8_t holds. Byte
    // positions count from 0: the object {"id":7} takes bytes 0 to 7, the space is 8 and x is 9.
    struct {
        char const* text;
        char const* message;
    } const cases[] = {
        { R"({"id":"7"})", R"("id": expected a number)" },
        { R"({"id":-1})", R"("id": expected a whole number that is not negative)" },
        { R"({"id":1.5})", R"("id": expected a whole number that is not negative)" },
        { R"({"level":256})", R"("level": the number is too large)" },
        { R"({"ranges":{}})", R"("ranges": expected a list)" },
        { R"([])", "expected an object" },
        { "null", "expected an object" },
        { "", "unexpected end of JSON input" },
        { R"({"id":7)", "unexpected end of JSON input" },
        { R"({"id":7} x)", R"(invalid character "x" at byte 9: expected nothing after the value)" },
    };
    for (auto const& [text, message] : cases) {
        auto const result = decode<Document>(text);
        ASSERT_FALSE(result) << text;
        EXPECT_EQ(result.error().text(), message);
        EXPECT_TRUE(result.error().is(Cause::Syntax));
    }
}

TEST(JsonValue, RefusesInvalidJson)
{
    for (char const* text : { "[1,]", "[,1]", "{,}", "{\"a\":1,}", "{\"a\" 1}", "{a:1}", "01", "1.", "1e", "-", "+1",
             "tru", "\"\\x\"", "\"\\u12g4\"", "\"a\nb\"", "\"a", "nul", "[1 2]", "'a'", "\"\\", "{\"a\"" }) {
        EXPECT_FALSE(decode(text)) << text;
        EXPECT_FALSE(decode<Raw>(text)) << text << " as Raw";
    }
}

TEST(JsonValue, LimitsNestingDepth)
{
    // Exactly defaultDepthLimit levels still pass. A million open brackets must give an error
    // rather than exhaust the stack, and the error names the key once, not once per level.
    EXPECT_TRUE(decode(std::string(defaultDepthLimit, '[') + std::string(defaultDepthLimit, ']')));
    for (char const* bracket : { "[", "{\"a\":" }) {
        std::string text;
        for (int i = 0; i < 1'000'000; ++i)
            text += bracket;
        EXPECT_EQ(decode(text).error().text(), bracket[0] == '[' ? "nested too deeply" : R"("a": nested too deeply)");
        EXPECT_FALSE(decode<Raw>(text));
    }
    std::string const deep = std::string(200'000, '[') + std::string(200'000, ']');
    EXPECT_EQ(Reader(deep, std::numeric_limits<int>::max()).skipValue().size(), deep.size());
}

TEST(JsonValue, RoundTripsNumbersAndText)
{
    // The largest std::uint64_t stays exact, while 2.0 is a double and prints as 2. Between 1e20
    // and 1e21 digits give way to an exponent, and 1e-400 underflows to 0. Half a surrogate pair
    // and an invalid byte both turn into U+FFFD. Keys come out in byte order, so "B" precedes "a".
    struct {
        char const* in;
        char const* out;
    } const cases[] = {
        { "9223372036854775807", "9223372036854775807" },
        { "18446744073709551615", "18446744073709551615" },
        { "2.0", "2" },
        { "0.1", "0.1" },
        { "1e20", "100000000000000000000" },
        { "1e21", "1e+21" },
        { "1e-400", "0" },
        { R"("\u00e9\ud83d\ude00\/\b")", "\"é😀/\\b\"" },
        { R"("\ud83d x")", "\"\xEF\xBF\xBD x\"" },
        { "\"a\xff\"", "\"a\xEF\xBF\xBD\"" },
        { "\"</a>&\"", R"("\u003c/a\u003e\u0026")" },
        { R"({"b":1,"a":[],"B":{}})", R"({"B":{},"a":[],"b":1})" },
        { R"("\u0000\u001f")", R"("\u0000\u001f")" },
    };
    for (auto const& [in, out] : cases) {
        auto const value = decode(in);
        ASSERT_TRUE(value) << in;
        EXPECT_EQ(encode(*value), out);
    }
    EXPECT_EQ(encode(Value("<b>"), { .escapeMarkup = false }), "\"<b>\"");
    EXPECT_EQ(encode(Value("\xff\uFFFD\u2028\x7f")), "\"\\ufffd\uFFFD\\u2028\x7f\"");
    EXPECT_EQ(encode(Value(Raw { R"( { "a" : "<\"&" , "b":[ ] } )" })), R"({"a":"\u003c\"\u0026","b":[]})");
    EXPECT_EQ(encode(Raw { "\"\xff\"" }), "\"\uFFFD\"");
    EXPECT_FALSE(decode("1e999"));
    EXPECT_FALSE(decode("2.0")->integer());
    EXPECT_EQ(decode("2")->number(), 2.0);
}

// Builds a JSON list: listOf(3, "0") gives [0,0,0]. The opening bracket comes with the first
// element, so count must be at least 1.
std::string listOf(std::size_t count, std::string_view element)
{
    std::string text;
    for (std::size_t i = 0; i < count; ++i)
        text.append(i == 0 ? "[" : ",").append(element);
    return text + "]";
}

TEST(JsonRequest, LimitsTheNumberOfValues)
{
    auto const refused = [](auto const& result) {
        return !result && result.error().text() == "too many JSON values: the limit is 300000";
    };
    EXPECT_EQ(decodeRequest(listOf(requestValueLimit, "0"))->array()->size(), requestValueLimit);

    std::string const tooMany = listOf(requestValueLimit + 1, "0");
    EXPECT_TRUE(refused(decodeRequest(tooMany)));
    EXPECT_TRUE(refused(decodeRequest<std::vector<int>>(tooMany)));
    EXPECT_TRUE(refused(decodeRequest<Document>(R"({"extra":)" + tooMany + "}"))) << "raw text may be decoded later";
    // These lists hold 300,000 numbers, which alone would pass; they are refused because the
    // numbers aren't the only thing counted.
    EXPECT_TRUE(refused(decodeRequest(listOf(requestValueLimit / 2, R"({"a":0,"b":0})"))));
    EXPECT_TRUE(refused(decodeRequest<std::vector<Document>>(listOf(requestValueLimit / 2, "{}"))))
        << "large records count as several values";
    EXPECT_TRUE(decode(tooMany)) << "responses and files have no limit";
    EXPECT_TRUE(decodeRequest(encode(tooMany))) << "a document inside a string is one value";
}

TEST(JsonRequest, RepairsInvalidUtf8OnlyInSmallRequests)
{
    EXPECT_EQ(*decodeRequest<std::string>("\"\xff\""), "\uFFFD");
    // The two quotes take this text 2 bytes past 1 MiB.
    EXPECT_EQ(decodeRequest('"' + std::string(1 << 20, '\xff') + '"').error().text(),
        "a request of more than 1 MiB must be valid UTF-8");
}

TEST(JsonValue, DecodeFirstIgnoresTheRest)
{
    EXPECT_EQ(decodeFirst<Range>(R"({"name":"a"} rubbish)")->name, "a");
    EXPECT_FALSE(decodeFirst<Range>("  "));
}

} // namespace
} // namespace zelvik::json
