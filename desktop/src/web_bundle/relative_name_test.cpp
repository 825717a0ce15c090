/*
 * Runs each name through both resolvers side by side, and checks the extension lookup separately.
 */
#include "web_bundle/relative_name.h"

#include <gtest/gtest.h>

namespace zelvik {
namespace {

TEST(RelativeName, FollowsTheRulesOfWindowsOnEverySystem)
{
    // `plain` is the result expected of normalize_name(), `enclosed` that of
    // resolve_name_within(). {} stands for a refusal, which differs from the empty text that an
    // empty name gives.
    struct Case {
        std::string_view name;
        std::optional<std::string> plain;
        std::optional<std::string> enclosed;
    };
    Case const cases[] = {
        { "a/b.js", "a/b.js", "a/b.js" },
        { "a\\b.js", "a/b.js", "a/b.js" },
        { "./a//b/.", "a/b", "a/b" },
        { "", "", "" },
        { "a/../b.js", {}, "b.js" },
        { "a\\..\\b.js", {}, "b.js" },
        { "a/../../b.js", {}, {} },
        { "../b.js", {}, {} },
        { "..\\b.js", {}, {} },
        { "/b.js", {}, {} },
        { "\\b.js", {}, {} },
        { "\\\\server\\share\\b.js", {}, {} },
        { "C:/b.js", {}, {} },
        { "c:b.js", {}, {} },
        { "...", "...", "..." },
        { "7:b.js", "7:b.js", "7:b.js" },
    };
    for (auto const& [name, plain, enclosed] : cases) {
        EXPECT_EQ(normalize_name(name), plain) << name;
        EXPECT_EQ(resolve_name_within(name), enclosed) << name;
    }
}

TEST(RelativeName, FindsTheExtensionOfTheLastPart)
{
    // The last dot of the last segment counts. Case is kept, so callers that want to ignore it
    // must convert the result themselves.
    EXPECT_EQ(extension_of("a.b/c.min.js"), "js");
    EXPECT_EQ(extension_of("a\\c.JS"), "JS");
    EXPECT_EQ(extension_of("a.b/c"), std::nullopt);
    EXPECT_EQ(extension_of("a/.hidden"), std::nullopt);
}

} // namespace
} // namespace zelvik
