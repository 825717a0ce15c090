/*
 * Checks that padding and capitals don't matter, as in " LEGACY ", and that the whole word must
 * match, so "legacy2" leaves the switch off.
 */
#include "services/airuntime/legacy_generation.h"

#include "testing/environment_variable.h"

#include <gtest/gtest.h>

namespace zelvik::airuntime {
namespace {

TEST(LegacyGeneration, IsSelectedByOneWordInAnyCase)
{
    for (auto const& [value, enabled] :
        { std::pair(" LEGACY ", true), std::pair("legacy2", false), std::pair("", false) }) {
        testing::EnvironmentVariable const variable("ZELVIK_AI_RUNTIME_GENERATION", value);
        EXPECT_EQ(LegacyGenerationEnabled(), enabled) << value;
    }
}

} // namespace
} // namespace zelvik::airuntime
