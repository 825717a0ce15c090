/*
 * Checks the text helpers, the number parser and the conversions between times and text with fixed
 * inputs and expected results. Much of the input sits on a boundary: malformed UTF-8, cuts inside
 * a character, numbers just out of range, and dates beyond what a Time can hold. Loops over
 * several inputs mostly print the failing one. The tests share no fixture, but the one for local
 * offsets changes the time zone of the whole process.
 */
#include "base/number.h"
#include "base/text.h"
#include "base/time_text.h"

#include <gtest/gtest.h>

namespace zelvik {
namespace {

TEST(Text, TrimsUnicodeSpaceOnly)
{
    EXPECT_EQ(text::trim(" \t\u00a0\u3000a b\u2003\r\n"), "a b");
    EXPECT_EQ(text::trim("\u00a0"), "");
    EXPECT_EQ(text::trim("é"), "é");
    // The stray continuation byte is neither white space nor part of the "a", so trimming must
    // leave both.
    EXPECT_EQ(text::trim("a\x80"), "a\x80");
}

TEST(Text, ReplacesEachRunOfWhiteSpaceByOneBlank)
{
    EXPECT_EQ(text::withSingleSpaces("\n a\t\u00a0 b c\u3000"), "a b c");
    EXPECT_EQ(text::withSingleSpaces(" \n"), "");
}

TEST(Text, ReadsWholeNumbersOnly)
{
    EXPECT_EQ(text::toNumber<int>("-12"), -12);
    // The largest 64-bit value must pass; in the list below, 2147483648 is one more than a 32-bit
    // int can hold.
    EXPECT_EQ(text::toNumber<std::uint64_t>("18446744073709551615"), UINT64_MAX);
    for (auto const* other : { "", "12 ", " 12", "+12", "1.5", "0x1f", "2147483648", "twelve" })
        EXPECT_FALSE(text::toNumber<int>(other)) << other;
    EXPECT_FALSE(text::toNumber<unsigned>("-1"));
}

TEST(Text, FindsTheFirstTextThatIsNotBlank)
{
    EXPECT_EQ(text::firstNonBlank({ "", " \n", " a b ", "c" }), "a b");
    EXPECT_EQ(text::firstNonBlank({ "", " " }), "");
}

TEST(Text, RecognisesUUIDs)
{
    EXPECT_TRUE(text::isUUID("0190F5a1-7e2b-7cc3-98c4-dc0c0c07398f"));
    // In turn: empty, one digit short, a letter that is no hex digit, and a digit in place of the
    // first hyphen.
    for (auto const* other : { "", "0190f5a1-7e2b-7cc3-98c4-dc0c0c07398", "0190f5a1-7e2b-7cc3-98c4-dc0c0c07398g",
             "0190f5a1a7e2b-7cc3-98c4-dc0c0c07398f" })
        EXPECT_FALSE(text::isUUID(other)) << other;
}

TEST(Text, TruncatesWithoutSplittingACharacter)
{
    // The bytes are a at 0, é at 1 and 2, the emoji at 3 to 6 and b at 7. A cut at 3 or 7 falls
    // between characters, while one at 6 has to move back to 3.
    EXPECT_EQ(text::firstBytes("aé😀b", 3), "aé");
    EXPECT_EQ(text::firstBytes("aé😀b", 6), "aé");
    EXPECT_EQ(text::firstBytes("aé😀b", 7), "aé😀");
    EXPECT_EQ(text::firstBytes("aé", 2), "a");
    // Without any valid character the cut stays at the requested byte.
    EXPECT_EQ(text::firstBytes("\xff\xff\xff", 2), "\xff\xff");
    EXPECT_EQ(text::firstCharacters("aé😀b", 3), "aé😀");
    EXPECT_EQ(text::abbreviate(std::string(1024, 'a')), std::string(1024, 'a'));
    // The text has 1025 bytes, and the limit of 1024 falls inside the é, which is dropped whole.
    EXPECT_EQ(text::abbreviate(std::string(1023, 'a') + "é"), std::string(1023, 'a') + "...");
    EXPECT_EQ(text::ellipsize("ééééé", 5), "ééééé");
    EXPECT_EQ(text::ellipsize("ééééé", 4), "é...");
    EXPECT_EQ(text::ellipsize("ééééé", 3), "ééé");
    EXPECT_EQ(text::characterCount("aé😀\xff"), 4u);
}

TEST(Text, RepairsEveryInvalidByte)
{
    // C0 AF is an overlong slash and ED A0 80 would be the surrogate U+D800. Each of their bytes
    // is replaced on its own, which gives two and three replacements.
    EXPECT_EQ(text::toValidUtf8("a\xc0\xaf é \xed\xa0\x80"), "a\uFFFD\uFFFD é \uFFFD\uFFFD\uFFFD");
    EXPECT_TRUE(text::isValidUtf8("é😀"));
    // Would decode to 0x110000, one above the last code point.
    EXPECT_FALSE(text::isValidUtf8("\xf4\x90\x80\x80"));
}

TEST(Text, QuotesForLogs)
{
    // The expected text is a raw string, so its backslashes are the escapes that quote() writes.
    // The é is printable and stays.
    EXPECT_EQ(text::quote("a\"b\\c\n\x01é\xff\u00a0"), R"("a\"b\\c\n\x01é\xff\u00a0")");
}

TEST(Text, LowercasesUnicodeLetters)
{
    EXPECT_EQ(text::toLowerUnicode("ÉCOLE Ωмега ЖУК"), "école ωмега жук");
    EXPECT_EQ(text::toLower("ÉCOLE"), "École");
}

TEST(Text, SplitsJoinsAndReplaces)
{
    EXPECT_EQ(text::split("a,,b", ',').size(), 3u);
    EXPECT_EQ(text::split("", ',').size(), 1u);
    // The repeated "a" shows that a separator depends on the position of a piece, not on its
    // contents.
    EXPECT_EQ(text::join({ "a", "a", "" }, ", "), "a, a, ");
    EXPECT_EQ(text::replaceAll("aaa", "aa", "b"), "ba");
    EXPECT_EQ(text::trimRight("http://x///", "/"), "http://x");
}

TEST(Text, TakesTheFirstAndTheLastLines)
{
    EXPECT_EQ(text::firstLine("  a title \nmore\n"), "a title");
    EXPECT_EQ(text::firstLine(" alone "), "alone");
    EXPECT_EQ(text::tailLines("a\nb\r\nc\n\n", 2), "b\r\nc");
    EXPECT_EQ(text::tailLines("a\nb", 2), "a\nb");
    EXPECT_EQ(text::tailLines("a\nb", 0), "");
    EXPECT_EQ(text::tailLines("\n", 3), "");
}

TEST(TimeText, ReadsAnyOffsetAndWritesUtc)
{
    // The offset is subtracted: 09:01:50 at +02:30 is 06:31:50 in UTC, and an hour west of UTC
    // moves the end of a leap day into March. The last two are outside the range of Time and give
    // its last and first whole day.
    struct {
        char const* in;
        char const* out;
    } const cases[] = {
        { "2026-12-26T09:01:50Z", "2026-12-26T09:01:50Z" },
        { "2026-12-26T09:01:50.250000000+02:30", "2026-12-26T06:31:50.25Z" },
        { "2024-02-29T23:59:59.123456789-01:00", "2024-03-01T00:59:59.123456789Z" },
        { "1969-12-31T23:59:59.5Z", "1969-12-31T23:59:59.5Z" },
        { "9999-12-31T23:59:59-23:59", "2262-04-11T00:00:00Z" },
        { "0000-01-01T00:00:00+23:59", "1677-09-22T00:00:00Z" },
    };
    for (auto const& [in, out] : cases) {
        auto const time = parseRfc3339(in);
        ASSERT_TRUE(time) << in;
        EXPECT_EQ(formatRfc3339(*time), out);
    }
    // February 30 passes the range check of each field and fails only as a date; "-026" has four
    // characters that would parse as a number.
    for (char const* bad : { "", "2026-12-26", "2026-13-26T09:01:50Z", "2026-02-30T09:01:50Z", "2026-12-26T09:01:50",
             "2026-12-26T09:01:50.Z", "2026-12-26T09:01:50Zx", "2026-12-26 09:01:50Z", "-026-12-26T09:01:50Z" })
        EXPECT_FALSE(parseRfc3339(bad)) << bad;
}

TEST(TimeText, ReadsTheDateOfAResponse)
{
    EXPECT_EQ(formatRfc3339(parseHttpDate("Sun, 06 Nov 1994 08:49:37 GMT").value()), "1994-11-06T08:49:37Z");
    for (char const* bad : { "", "Sun, 06 Nov 1994", "Sun, 06 Nov 1994 08:49:37 GMT+1", "1994-11-06T08:49:37Z" })
        EXPECT_FALSE(parseHttpDate(bad)) << bad;
}

TEST(TimeText, WritesTheLocalOffset)
{
    auto const time = parseRfc3339("2026-12-26T01:01:50.250Z").value();
    // The sign in a POSIX zone is the reverse of the written offset: EAST-5:45 lies ahead of UTC,
    // WEST3:30 behind it.
    std::pair<char const*, char const*> const cases[] = { { "EAST-5:45", "2026-12-26T06:46:50.25+05:45" },
        { "WEST3:30", "2026-12-25T21:31:50.25-03:30" }, { "UTC0", "2026-12-26T01:01:50.25Z" } };
    for (auto const& [zone, expected] : cases) {
        setenv("TZ", zone, 1);
        // Makes the C library read the changed variable before the next conversion.
        tzset();
        EXPECT_EQ(formatLocalRfc3339(time), expected);
    }
}

TEST(TimeText, WritesDurationsWithoutLeadingZeroUnits)
{
    using namespace std::chrono_literals;
    std::pair<Duration, char const*> const cases[] = { { 0s, "0ms" }, { 250ms, "250ms" }, { 1500ms, "1.5s" },
        { 60s, "1m0s" }, { 605s, "10m5s" }, { 90min, "1h30m0s" } };
    for (auto const& [duration, text] : cases)
        EXPECT_EQ(formatDuration(duration), text);
}

} // namespace
} // namespace zelvik
