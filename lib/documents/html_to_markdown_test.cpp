/*
 * Runs the converter on small pages and compares the whole output, so spaces and empty lines count
 * as well. Most tests pass a table of `Case` pairs to `check`, which adds the final line feed. The
 * last two tests build huge pages instead and limit the processor time, and one of them also the
 * size of the result.
 */
#include "lib/documents/html_to_markdown.h"

#include <ctime>
#include <gtest/gtest.h>

namespace zelvik {
namespace {

struct Case {
    std::string_view html;
    std::string_view markdown; // without the line feed at its end
};

// `Count` is deduced from the braced list. A failed `ASSERT_TRUE` leaves only this function, so
// the remaining cases of the list are skipped.
template <std::size_t Count>
void check(Case const (&cases)[Count])
{
    for (auto const& [html, markdown] : cases) {
        auto const result = HTMLToMarkdown(html);
        ASSERT_TRUE(result) << html;
        EXPECT_EQ(*result, std::string(markdown) + "\n") << html;
    }
}

std::string repeat(std::string_view text, int times)
{
    std::string result;
    for (int i = 0; i < times; ++i)
        result += text;
    return result;
}

TEST(HtmlToMarkdown, ConvertsAPage)
{
    // The line feed between two paragraphs is a text of its own and becomes a line with one space.
    // A `div` makes no break, so "a" and "b" join. Four `br` leave a single empty line.
    check({
        { "", "" },
        { "<!DOCTYPE html><html><head><title>T</title><meta name=x></head><body><h2>Title</h2>"
          "<p>Some <b>bold</b> end</p><ul><li>one</li><li>two</li></ul></body></html>",
            "## Title\n\nSome **bold** end\n\n- one\n- two" },
        { "<p>a</p>\n<p>b</p>", "a\n\n \n\nb" },
        { "<div>a</div><div>b</div>", "ab" },
        { "<h1>a</h1><h6>b</h6>c<hr>d<br>e", "# a\n\n###### b\n\nc\n\n---\n\nd\ne" },
        { "a <em>b</em> <i>c</i> <strong>d</strong> <code>e*f</code>", "a *b* *c* **d** `e*f`" },
        { "a<br><br><br><br>b", "a\n\nb" },
    });
}

TEST(HtmlToMarkdown, CollapsesWhiteSpaceWithinEachText)
{
    // Spaces around a tag belong to different texts, so "a " and " b" keep both. Form feeds and
    // vertical tabs are left as they are. In `pre` the first line break is dropped and "\r\n"
    // becomes "\n".
    check({
        { "a \t\r\n&nbsp; b", "a b" },
        { "a <span> b</span><!-- x --> c", "a  b c" },
        { "a </b> b", "a b" }, // an unmatched end tag doesn't split the text
        { "a\f\vb", "a\f\vb" },
        { "<pre>\n  a\n\tb  </pre>", "```\n  a\n\tb  \n```" },
        { "<pre>\r\na\r\n<b>b</b> <code>c</code>\n</pre>d", "```\na\n**b** c\n```\n\nd" },
    });
}

TEST(HtmlToMarkdown, WritesLinksAndImages)
{
    // In an attribute "&copy=3" stays as written, because "=" follows a reference without a
    // semicolon. Of two `href` the first counts, and an image without `src` leaves no trace.
    check({
        { "<a href='/x?a=1&amp;b=2&copy=3'>t <b>u</b></a>", "[t **u**](/x?a=1&b=2&copy=3)" },
        { "<a>a</a><a href=''>b</a><A HREF=c class=d href=e>f</A>", "ab[f](c)" },
        { "<img src=a><img alt=b><img src=c alt='d e'><img src=f alt=''>", "![image](a)![d e](c)![image](f)" },
    });
}

TEST(HtmlToMarkdown, WritesLists)
{
    // `start` and `value` are ignored, so numbering begins at 1. White space between items yields
    // a line with one space. In the last case the quoted item takes number 2, and the outer list
    // then gives 2 to its own next item.
    check({
        { "<ul><li>a<ul><li>b</li></ul></li><li>c</li></ul>", "- a\n  - b\n- c" },
        { "a<ol start=7><li>b<li value=9>c</ol>d", "a\n\n1. b\n2. c\n\nd" },
        { "<ul>\n<li>a</li>\n<li>b</li>\n</ul>", "- a\n \n- b" },
        { "<ol><li><p>a</p></li></ol>", "1. \n\na" },
        { "<li>a</li><li>b</li>", "a\nb" },
        { "<ol><li>a<blockquote><li>b</blockquote><li>c</ol>", "1. a\n\n> \n> 2. b\n\n2. c" },
    });
}

TEST(HtmlToMarkdown, WritesQuotes)
{
    // An empty quote still writes its "> ". Unlike in plain text, four `br` in a quote keep three
    // empty lines.
    check({
        { "<blockquote><p>a</p><p>b</p></blockquote>c", "> a\n> \n> b\n\nc" },
        { "a<blockquote></blockquote>b", "a\n\n> \n\nb" },
        { "<blockquote>a<blockquote>b<br>c</blockquote>d</blockquote>", "> a\n> \n> > b\n> > c\n> \n> d" },
        { "<blockquote>a<br><br><br><br>b</blockquote>", "> a\n> \n> \n> \n> b" },
        { "<blockquote><table><tr><td>a</table></blockquote>", "> | a |\n> | --- |" },
    });
}

TEST(HtmlToMarkdown, WritesTables)
{
    // A short row is padded to the widest one, and line breaks in a cell become spaces. A "|" in a
    // nested table is escaped once per level, so it ends up with two backslashes.
    check({
        { "a<table><caption>x</caption><tr><th>b<th>c</tr><tr><td>d</td></tr></table>e",
            "a\n\n| b | c |\n| --- | --- |\n| d |  |\n\ne" },
        { "<table><tr><td>a|b<td> <p>c</p>\n<p>d</p> <td><pre>e\n  f</pre></table>",
            "| a\\|b | c d | ``` e f ``` |\n| --- | --- | --- |" },
        { "<table><tr></tr></table>a<table></table>b", "a\n\nb" },
        { "<table><tr><td>a<table><tr><td>b|c<td></table>d</table>",
            "| a \\| b\\\\|c \\| \\| \\| --- \\| --- \\| d |\n| --- |" },
        { "<table><tr><td><ul><li>a<li>b</ul><td><blockquote>c<p>d</blockquote></table>",
            "| - a - b | > c > > d |\n| --- | --- |" },
    });
}

TEST(HtmlToMarkdown, DropsInvisibleElements)
{
    // The first end tag in the second case belongs to the script inside the comment, so " --> x"
    // is still script. The content of `noscript` is text, which is why the image appears as its
    // source in the body but not from the head.
    check({
        { "a<script>if (a < b) '<p>x</p>'</script><style>x</style><form>x<input></form><button>x</button>b", "ab" },
        { "<script><!-- <script>x</script> --> x</script>a", "a" },
        { "<iframe>x</iframe><video>x</video><audio>x</audio><template>x<template>x</template></template>a", "a" },
        { "<title>x</title>a<title>x</title>b<svg><title>x</title><path d=''/><text>c</text></svg>", "abc" },
        { "a<noscript><img src=x></noscript>", "a<img src=x>" },
        { "<head><noscript>x</noscript></head><noscript>a</noscript><body>b", "ab" },
    });
}

TEST(HtmlToMarkdown, DecodesCharacterReferences)
{
    // Without a semicolon the longest known name is taken: "&notit;" is "&not" plus "it;", while
    // "&notin;" is one reference. Zero, surrogates and numbers beyond Unicode give U+FFFD; without
    // digits the text is unchanged.
    check({
        { "&lt;b&gt; &amp &copy; &copyx &notit; &notin; &bogus; &", "<b> & © ©x ¬it; ∉ &bogus; &" },
        { "&#65;&#x42 &#128; &#0; &#xD800; &#99999999999; &#; &#x;", "AB € \uFFFD \uFFFD \uFFFD &#; &#x;" },
        { "&NotEqualTilde;&CounterClockwiseContourIntegral;", "≂̸∳" },
    });
}

// Invalid markup is repaired as in browsers.
TEST(HtmlToMarkdown, RepairsMarkup)
{
    // The first case closes the `b` before the paragraph and opens it again inside. Text in a
    // table but outside its cells moves ahead of the table. A tag cut off by the end of the page
    // is dropped, but "<" before a space or digit is text.
    check({
        { "<b>1<p>2</b>3", "**1**\n\n**2**3" },
        { "<p><b>a<p>b</b>c", "**a**\n\n**b**c" },
        { "<a href=x>a<a href=y>b", "[a](x)[b](y)" },
        { "<table>a<td>b<p>c<tr><td>d</table>", "a\n\n| b c |\n| --- |\n| d |" },
        { "<table><tr><td><b>a</table>b", "| **a** |\n| --- |\n\nb" },
        { "<h1>a<h2>b</h1>c", "# a\n\n## b\n\nc" },
        { "</p>a</br>b</div>", "a\nb" },
        { "a < b <3 <a", "a < b <3" },
        { "a<!-->b<!--->c<!-- > -->d<!x>e<?x?>f</ x>g<!-- h", "abcdefg" },
        { "<svg><g><p>a</p>b</svg>", "a\n\nb" },
        { "<math><annotation-xml encoding=TEXT/html><xmp><i></xmp></annotation-xml><annotation-xml><xmp><i>", "<i>**" },
        { "a</body></html> b", "a b" },
        { "<frameset><frame><noframes>a</noframes></frameset>", "a" },
    });
}

TEST(HtmlToMarkdown, AcceptsAnyBytes)
{
    using namespace std::string_view_literals;
    // The `sv` suffix keeps the length, as a plain literal would end at its first NUL. A NUL
    // vanishes from text but becomes U+FFFD in an attribute value.
    check({
        { "a\0b\xff\xc3 <pre>\xff</pre>"sv, "ab\uFFFD\uFFFD \n\n```\n\uFFFD\n```" },
        { "<a \0=\xff href=\"\0\">b</a><\0"sv, "[b](\uFFFD)<" },
    });
}

// Each of these would take minutes with a quadratic algorithm, or overflow the stack with a recursive one.
TEST(HtmlToMarkdown, StaysLinearOnHostilePages)
{
    // At this depth, repeating the prefix for each of 30,000 nested quotes would write about 900
    // million characters, as the prefixes add up to 2 + 4 + ... + 60,000.
    constexpr int many = 30'000;
    // Processor time, so other load on the machine matters little. The limit covers all pieces
    // together.
    auto const start = std::clock();
    for (std::string_view const piece : { "<div>", "<b>", "<p>a", "<b><p>", "<i><b><p></b>", "<blockquote>a<br>",
             "<ul><li>a", "<table><tr><td>|", "<table>a<br>", "<a href=x><p>", "<svg><g>", "<x-a></x-b>", "</b>", "<<",
             "&", "<!--", "<a b='", "<font a=b>x</i>", "<form><div></form>" }) {
        auto const page = "<table><tr><td>1<td>2<td>3</table>" + repeat(piece, many);
        auto const result = HTMLToMarkdown(page);
        ASSERT_TRUE(result);
        // For the 17 characters of "<blockquote>a<br>" the page has about 510,000 and the limit is
        // about 2.65 million.
        EXPECT_LT(result->size(), 5 * page.size() + 100'000) << piece;
    }
    EXPECT_EQ(*HTMLToMarkdown(repeat("<div>", many) + "a" + repeat("</div>", many) + "b"), "ab\n");
    EXPECT_LT(std::clock() - start, 30 * CLOCKS_PER_SEC);
}

// Each page has one long or deep part that a naive parser would scan again for every later tag.
TEST(HtmlToMarkdown, DoesNotRescanLongOrDeepParts)
{
    constexpr int many = 100'000;
    // All three give just "a", as scripts and buttons are dropped and the `math` has no text. In
    // the first, reading each name to the end of the page would take about 45 billion steps for
    // 300,000 "<". In the second, going through 25,000 attributes for each of 25,000 elements
    // would take 625 million.
    std::string const pages[] = {
        "a<script><!--" + repeat("<<<", many),
        "a<math><annotation-xml " + repeat("x ", many / 4) + ">" + repeat("<g/>", many / 4),
        "a<button><b x>" + repeat("<b>", many) + "</b></b></b><table>" + repeat("</b>", many),
    };
    for (auto const& page : pages) {
        // Timed per page, so that a failure names the slow one by its first 20 characters.
        auto const start = std::clock();
        EXPECT_EQ(HTMLToMarkdown(page), "a\n");
        EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC) << page.substr(0, 20);
    }
}

} // namespace
} // namespace zelvik
