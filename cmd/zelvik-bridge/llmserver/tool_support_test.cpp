#include "llmserver/tool_support.h"

#include <gtest/gtest.h>

namespace zelvik::llmserver {
namespace {

TEST(ToolSupport, IsRememberedForEachModel)
{
    ToolSupport tools;
    tools.setModelToolSupport("small", false);
    EXPECT_FALSE(tools.modelSupportsTools("small"));
    EXPECT_TRUE(tools.modelSupportsTools("never tried"));
    tools.setModelToolSupport("small", true);
    EXPECT_TRUE(tools.modelSupportsTools("small"));
}

} // namespace
} // namespace zelvik::llmserver
