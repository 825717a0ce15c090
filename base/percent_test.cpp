/*
 * Checks which characters are escaped, and that decoding leaves "+" and incomplete or invalid
 * escapes as they are.
 */
#include "base/percent.h"

#include <gtest/gtest.h>

namespace zelvik::text {
namespace {

TEST(Percent, EncodesAndDecodes)
{
    EXPECT_EQ(percentEncode("a-Z_0.9~ /?&=+%\xC3\xA9"), "a-Z_0.9~%20%2F%3F%26%3D%2B%25%C3%A9");
    EXPECT_EQ(percentDecode("%41%c3%A9+%2"), "A\xC3\xA9+%2");
    EXPECT_EQ(percentDecode("100%zz%"), "100%zz%");
}

} // namespace
} // namespace zelvik::text
