#include "lib/web/media_type.h"

#include <gtest/gtest.h>
#include <string>

namespace zelvik {
namespace {

using namespace std::string_view_literals;

TEST(MediaType, IsRecognisedByTheFirstBytes)
{
    struct {
        std::string_view content;
        std::string_view type;
    } const cases[] = {
        { "\x89PNG\r\n\x1A\n…", "image/png" },
        { "RIFF\x10\0\0\0WEBPVP8 "sv, "image/webp" },
        { "RIFF\x10\0\0\0WAVEfmt "sv, "audio/wave" },
        { " \n<!DOCTYPE HTML>", "text/html" },
        { "<p", "text/plain" },
        { "Grüße\r\n", "text/plain" },
        { "a\0b"sv, "application/octet-stream" },
        { "", "text/plain" },
    };
    for (auto const& [content, type] : cases)
        EXPECT_EQ(sniffMediaType(content), type) << content;
    EXPECT_EQ(sniffMediaType(std::string(512, 'a') + '\0'), "text/plain");
}

} // namespace
} // namespace zelvik
