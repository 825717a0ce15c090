#include "common/semantic_version.h"

#include <gtest/gtest.h>

namespace zelvik {
namespace {

TEST(SemanticVersion, OrdersVersions)
{
    std::string_view const ascending[] = {
        "0.9.10",
        "1.0.0-1",
        "1.0.0-2",
        "1.0.0-10",
        "1.0.0-123456789012345678901234567890",
        "1.0.0-alpha",
        "1.0.0-alpha.1",
        "1.0.0-alpha.beta",
        "1.0.0-alpha-1",
        "1.0.0-rc.1",
        "1.0.0",
        "1.0.0+5",
        "1.0.0+05",
        "1.0.0+build.7",
        "1.0.9",
        "1.0.80-rc.1",
        "1.0.80",
        "1.0.80+build.7",
        "1.1.0",
        "18446744073709551615.0.0",
    };
    for (std::size_t a = 0; a < std::size(ascending); ++a) {
        for (std::size_t b = 0; b < std::size(ascending); ++b) {
            auto const first = SemanticVersion::parse(ascending[a]);
            auto const second = SemanticVersion::parse(ascending[b]);
            ASSERT_TRUE(first && second);
            EXPECT_TRUE((*first <=> *second) == (a <=> b)) << ascending[a] << " and " << ascending[b];
        }
    }
}

TEST(SemanticVersion, RejectsInvalidVersions)
{
    for (auto const text : { "", "1", "1.0", "1.0.0.0", "v1.0.80", " 1.0.80", "1.0.80 ", "01.0.0", "1.-1.0", "1..0",
             "1.0.0-", "1.0.0-01", "1.0.0-a..b", "1.0.0-ä", "1.0.0+", "1.0.0+a+b", "18446744073709551616.0.0" })
        EXPECT_FALSE(SemanticVersion::parse(text)) << text;
}

} // namespace
} // namespace zelvik
