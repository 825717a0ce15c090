/*
 * Checks the order in which FFmpeg is looked up and how it is run, using small scripts in a
 * temporary home in place of the real program.
 */
#include "video/media_tables.h"

#include "testing/environment_variable.h"
#include "testing/script.h"
#include "testing/temporary_home.h"

#include <gtest/gtest.h>

namespace zelvik::video {
namespace {

using testing::addProgram;
using testing::EnvironmentVariable;
using testing::TemporaryHome;

TEST(VideoStudio, OverlaysNeedFFmpeg)
{
    TemporaryHome const home;
    // Keeps an FFmpeg installed on the machine from being found.
    EnvironmentVariable const path("PATH", "/nowhere");
    EnvironmentVariable const tools("ZELVIK_TOOLS_DIR", home / "tools");
    auto const draw = [&] {
        return runVideoOverlayFFmpeg(Context::background(), home / "managed", home.path(), { "-i", "a b" });
    };
    EXPECT_EQ(draw().error().text(), "ffmpeg is not installed - open Setup and install the video toolchain");

    // Printing the folder and the second argument shows that the script runs in the workspace and
    // that "a b" arrives as one argument.
    addProgram(home / "tools/ffmpeg", R"(echo "$PWD: $2")");
    EXPECT_EQ(draw().value().out, home.path().native() + ": a b\n");
    addProgram(home / "managed/ffmpeg", "echo unreadable >&2; exit 3");
    auto const failed = draw().value();
    EXPECT_EQ(failed.exit.status, 3) << "the managed one comes first";
    EXPECT_EQ(failed.err, "unreadable\n");
}

} // namespace
} // namespace zelvik::video
