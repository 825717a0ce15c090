/*
 * Checks both directions in which document bodies are handled: flattening them to text for the
 * index and appending Markdown to them. Tables of bodies with their expected results cover the
 * order and spacing of text nodes, as well as input that only resembles a document. Deep nesting
 * is tested for both functions, because they treat it differently.
 */
#include "lib/documents/body_text.h"

#include <gtest/gtest.h>

namespace zelvik {
namespace {

// Repeats the opening and closing parts around the middle: nested("[", "", "]", 3) is "[[[]]]".
std::string nested(std::string_view opening, std::string_view middle, std::string_view closing, int depth)
{
    std::string result;
    for (int i = 0; i < depth; ++i)
        result += opening;
    result += middle;
    for (int i = 0; i < depth; ++i)
        result += closing;
    return result;
}

TEST(BodyText, FlattensDocuments)
{
    // The "x" and "y" of the first body must not appear, as attributes and marks are no content.
    // An empty text node still adds its separator once something precedes it, hence "a " in the
    // third case. Key order does not matter: a parent's "b" comes before its child's "c" even if
    // "content" is read first.
    struct {
        std::string body;
        std::string expected;
    } const cases[] = {
        { R"( {"type":"doc","content":[{"type":"paragraph","content":[{"type":"text","text":"Hello"}]},)"
          R"({"type":"paragraph","attrs":{"text":"x"},"content":[{"type":"text","marks":[{"type":"text","text":"y"}],)"
          R"("text":"World"}]}]} )",
            "Hello World" },
        { R"([{"type":"text","text":"a"},[{"type":"text","text":"b "}],"c",null,1])", "a b " },
        { R"([{"type":"text","text":""},{"type":"text","text":"a"},{"type":"text","text":""}])", "a " },
        { R"([{"type":"text","text":"a"},{"content":[{"text":"c","type":"text"}],"text":"b","type":"text"}])",
            "a b c" },
        { R"({"content":[{"text":"c","type":"text"}],"text":"b","type":"text"})", "b c" },
        { R"({"type":"text","text":5})", "" },
        { R"({"type":"Text","text":"a","content":{"type":"text","text":"b"}})", "" },
        { " \u00a0plain\ntext \n", "plain\ntext" },
        { " {not json} ", "{not json}" },
        { R"({"type":"text","text":"a"} b)", R"({"type":"text","text":"a"} b)" },
        { " \n", "" },
        { "{}", "" },
        { "\"text\"", "\"text\"" },
    };
    for (auto const& [body, expected] : cases)
        EXPECT_EQ(flattenBodyText(body), expected) << body;
}

TEST(BodyText, SurvivesHostileNesting)
{
    // Had these bodies been walked to the end, the closed ones would flatten to nothing. Getting
    // the body back shows that the reader gave up and that the recursion stayed bounded.
    for (auto const& body :
        { nested("[", "", "]", 300'000), nested("[", "", "", 300'000), nested(R"({"content":[)", "", "]}", 300'000) })
        EXPECT_EQ(flattenBodyText(body), body);
}

TEST(BodyText, AppendsToPlainText)
{
    EXPECT_EQ(appendMarkdown("", "x"), "x");
    for (std::string const body : { "abc", "abc\n" })
        EXPECT_EQ(appendMarkdown(body, "**x** "), "abc\n**x** ");
    // Each of these is broken JSON or has no "doc" as its top-level type, so the Markdown goes on
    // a new line.
    for (std::string const body : { R"({"type":"doc","content":[])", R"({"type":"other"})", R"([{"type":"doc"}])", "{}",
             R"({"type":"doc"} x)", R"({"type":["doc"]})" })
        EXPECT_EQ(appendMarkdown(body, "x"), body + "\nx");
}

TEST(BodyText, AppendsBlocksToADocument)
{
    std::string const x = R"({"type":"paragraph","content":[{"type":"text","text":"x"}]})";
    std::string const rule = R"({"type":"horizontalRule"})";
    // Spacing, the number 1.50 and the "]}" inside a string must survive byte for byte. A comma is
    // expected only after an existing block, and a "content" of null is replaced by a list.
    struct {
        std::string body;
        std::string expected;
    } const cases[] = {
        { R"( {"type" : "doc", "content": [ {"type":"paragraph","n":1.50} ] , "z":"]}"} )",
            R"( {"type" : "doc", "content": [ {"type":"paragraph","n":1.50} ,)" + x + "," + rule
                + R"(] , "z":"]}"} )" },
        { R"({"content":[ ],"type":"doc"})", R"({"content":[ )" + x + "," + rule + R"(],"type":"doc"})" },
        { R"({"type":"doc"} )", R"({"type":"doc","content":[)" + x + "," + rule + "]} " },
        { R"({"type":"doc","content":null})", R"({"type":"doc","content":[)" + x + "," + rule + "]}" },
    };
    for (auto const& [body, expected] : cases)
        EXPECT_EQ(appendMarkdown(body, "\nx\n\n---"), expected) << body;

    // A deeply nested document is not treated as plain text.
    auto const deep = R"({"type":"doc","content":[)" + nested(R"({"content":[)", "", "]}", 300'000);
    // `deep` lacks the document's own closing brackets, so the new block can be expected right
    // before them.
    EXPECT_EQ(appendMarkdown(deep + "]}", "x"), deep + "," + x + "]}");
}

} // namespace
} // namespace zelvik
