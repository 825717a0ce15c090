#include "llmserver/system_probes.h"

#include "testing/temporary_home.h"

#include <gtest/gtest.h>

namespace zelvik::llmserver {
namespace {

using testing::TemporaryHome;

TEST(SystemProbes, AMissingFolderHasItsParentsFreeSpace)
{
    TemporaryHome const home;
    EXPECT_GT(freeDiskBytesAt(home / "a/b/c"), 0u);
    EXPECT_EQ(freeDiskBytesAt("no-such-name"), 0u);
    EXPECT_EQ(freeDiskBytesAt(""), 0u);
    EXPECT_GT(systemTotalMemoryBytes().value(), 1u << 20);
}

} // namespace
} // namespace zelvik::llmserver
