#include "capture/audio_upload.h"
#include "capture/test_ingest.h"

#include <gmock/gmock.h>

namespace zelvik {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

TEST(AudioUpload, SendsSamplesThenOneEndThenACloseWithoutAStatus)
{
    testing::TestIngest ingest;
    {
        auto const upload = AudioUpload::connect(Context::background(), ingest.port(), "abc 1", "12&3é").value();
        std::vector<std::int16_t> const samples { 1, -2, 256, -1, 32767, -32767 };
        EXPECT_TRUE(upload->send_audio_chunk(0, samples));
        EXPECT_TRUE(upload->send_audio_chunk(254, std::vector<std::int16_t> { -1 }));
        upload->finish_audio_upload();
        EXPECT_TRUE(upload->send_audio_chunk(0, samples)) << "late, and dropped";
        upload->finish_audio_upload();
        upload->close_audio_upload();
        upload->close_audio_upload();
        EXPECT_TRUE(ingest.wait_for("closed 1005"));
        EXPECT_EQ(ingest.samples(0), samples);
        EXPECT_THAT(ingest.samples(254), ElementsAre(-1));
    }
    EXPECT_THAT(ingest.events(),
        ElementsAre("/transcribe/ingest?session=abc%201&pin=12%263%C3%A9", "0: 6", "254: 1", "end", "closed 1005"));
}

TEST(AudioUpload, SendsNoEndAfterAnEarlyClose)
{
    testing::TestIngest ingest;
    auto const upload = AudioUpload::connect(Context::background(), ingest.port(), "a", "b").value();
    upload->close_audio_upload();
    upload->finish_audio_upload();
    EXPECT_TRUE(ingest.wait_for("closed 1005"));
    EXPECT_THAT(ingest.events(), Not(::testing::Contains("end")));
}

TEST(AudioUpload, ErrorsNeverContainThePin)
{
    testing::TestIngest ingest;
    ingest.reject_status = 403;
    auto const refused = AudioUpload::connect(Context::background(), ingest.port(), "session-7", "pin-4711");
    ASSERT_FALSE(refused);
    EXPECT_THAT(refused.error().text(), HasSubstr("403"));
    EXPECT_THAT(refused.error().text(), Not(HasSubstr("4711")));

    auto const unreachable = AudioUpload::connect(Context::background(), 0, "session-7", "pin-4711");
    ASSERT_FALSE(unreachable);
    EXPECT_THAT(unreachable.error().text(), Not(HasSubstr("4711")));
}

} // namespace
} // namespace zelvik
