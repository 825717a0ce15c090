#include "net/event_stream.h"

#include <gmock/gmock.h>

namespace zelvik::http {
namespace {

// The data lines, with "<end>" at the end of each event and "<error>" after a failure.
std::vector<std::string> readInPieces(std::string_view stream, std::size_t pieceSize, std::size_t lineLimit = 100)
{
    std::vector<std::string> seen;
    auto const onData = [&](std::string_view data) -> Result<> {
        seen.emplace_back(data);
        if (data == "stop")
            return fail("stopped");
        return {};
    };
    auto const onEventEnd = [&] { return onData("<end>"); };
    EventStreamReader reader(lineLimit, { onData, onEventEnd });
    Result<> result;
    for (std::size_t at = 0; at < stream.size() && result; at += pieceSize)
        result = reader.feed(stream.substr(at, pieceSize));
    if (!result || !reader.finish())
        seen.emplace_back("<error>");
    return seen;
}

TEST(EventStreamReader, GivesTheSameLinesHoweverTheStreamIsSplit)
{
    std::string_view const stream
        = ": comment\n\nevent: a\ndata: one\n\ndata:two \r\n data: three\r\n\r\n\nevent: bare\n\ndata:\n\ndata: last";
    for (std::size_t size = 1; size <= stream.size(); ++size) {
        EXPECT_THAT(readInPieces(stream, size),
            testing::ElementsAre("one", "<end>", "two", "three", "<end>", "", "<end>", "last"));
    }
}

TEST(EventStreamReader, StopsAtALongLineOrAFailedCallback)
{
    for (std::size_t const size : { 1, 7, 100 }) {
        EXPECT_THAT(
            readInPieces("data: 1234\ndata: 12345\ndata: 1\n", size, 10), testing::ElementsAre("1234", "<error>"));
        EXPECT_THAT(readInPieces("data: stop\ndata: more\n", size), testing::ElementsAre("stop", "<error>"));
    }
}

TEST(EventStreamReader, SkipsALongLineWhenAsked)
{
    std::string_view const stream = "data: 1234\ndata: 12345678901234567890\ndata: 12345\ndata: 1\n";
    for (std::size_t size = 1; size <= stream.size(); ++size) {
        std::vector<std::string> seen;
        auto const onData = [&](std::string_view data) -> Result<> {
            seen.emplace_back(data);
            return {};
        };
        EventStreamReader reader(10, { .onData = onData }, EventStreamReader::LongLines::Skip);
        for (std::size_t at = 0; at < stream.size(); at += size)
            ASSERT_TRUE(reader.feed(stream.substr(at, size)));
        EXPECT_THAT(seen, testing::ElementsAre("1234", "1"));
    }
}

} // namespace
} // namespace zelvik::http
