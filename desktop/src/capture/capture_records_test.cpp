#include "capture/capture_records.h"

#include <gmock/gmock.h>

namespace zelvik {
namespace {

TEST(CaptureRecords, EncodeToTheExpectedJson)
{
    EXPECT_EQ(json::encode(CaptureStatus()), R"({"state":"idle","error":null,"channels":[]})");
    EXPECT_EQ(json::encode(CaptureStatus { "error", "no sound", { "mic", "system" } }),
        R"({"state":"error","error":"no sound","channels":["mic","system"]})");
    EXPECT_EQ(json::encode(CaptureDeviceList { { { "Headset", "Headset", true } }, true }),
        R"({"inputs":[{"id":"Headset","name":"Headset","default":true}],"loopback_supported":true})");
}

TEST(CaptureRecords, ParseStartArgumentsInEveryForm)
{
    for (auto const text : {
             R"({"port": 65535, "session_id": "s", "pin": "p", "channels": ["mic"], "mic_device_id": "Headset",
                 "include_system": true, "else": [1, {}]})",
             R"({"port": 65535, "sessionId": "s", "pin": "p", "channels": ["mic"], "micDeviceId": "Headset",
                 "includeSystem": true, "SESSION_ID": 3})",
             R"([65535, "s", "p", ["mic"], "Headset", true])",
         }) {
        auto const args = read_capture_start_args(text);
        ASSERT_TRUE(args) << args.error().text();
        EXPECT_EQ(args->port, 65535);
        EXPECT_EQ(args->session_id, "s");
        EXPECT_EQ(args->pin, "p");
        EXPECT_THAT(args->channels, ::testing::ElementsAre("mic"));
        EXPECT_EQ(args->mic_device_id, "Headset");
        EXPECT_TRUE(args->include_system);
    }
    for (auto const text :
        { R"({"port":0,"sessionId":"","pin":"","channels":[],"micDeviceId":null})", R"([0, "", "", []])" }) {
        auto const args = read_capture_start_args(text);
        ASSERT_TRUE(args) << args.error().text();
        EXPECT_FALSE(args->mic_device_id);
        EXPECT_FALSE(args->include_system);
    }
}

TEST(CaptureRecords, ReportInvalidStartArguments)
{
    struct Case {
        char const* text;
        char const* expected_error;
    };
    for (auto const& [text, expected_error] : std::initializer_list<Case> {
             { "{}", "missing field `port`" },
             { R"({"channels":["mic"],"port":1})", "missing field `session_id`" },
             { R"({"port":1,"session_id":"s","pin":"p"})", "missing field `channels`" },
             { R"([1, "s"])", "missing field `pin`" },
             { R"({"session_id":"s","sessionId":"s"})", "given twice" },
             { R"({"port":65536})", "too large" },
             { R"({"port":-1})", "\"port\"" },
             { R"({"port":8080.0})", "\"port\"" },
             { R"({"port":null})", "\"port\"" },
             { R"({"pin":4711})", "\"pin\"" },
             { R"({"channels":"mic"})", "\"channels\"" },
             { R"({"include_system":null})", "\"include_system\"" },
             { R"([1, "s", "p", [], null, false, 1])", "too long" },
             { "null", "expected" },
             { R"("mic")", "expected" },
         }) {
        auto const args = read_capture_start_args(text);
        ASSERT_FALSE(args) << text;
        EXPECT_THAT(args.error().text(), ::testing::HasSubstr(expected_error)) << text;
    }
}

} // namespace
} // namespace zelvik
