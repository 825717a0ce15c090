/*
 * Checks that ObjectSplitter finds the same objects however the stream is cut, and stops with an
 * error at other text. The helper feeds it piece by piece and gathers objects and error in one
 * list, so that one matcher covers both.
 */
#include "base/json_objects.h"

#include <gmock/gmock.h>

namespace zelvik::json {
namespace {

using ::testing::ElementsAre;

// The objects in the stream; the last entry is the error, if there is one.
std::vector<std::string> split(std::string_view stream, std::size_t pieceSize, std::size_t limit = 100)
{
    std::vector<std::string> objects;
    ObjectSplitter splitter(limit);
    for (; !stream.empty(); stream.remove_prefix(std::min(pieceSize, stream.size()))) {
        auto const added = splitter.add(stream.substr(0, pieceSize), [&](std::string_view text) -> Result<> {
            objects.emplace_back(text);
            return {};
        });
        if (!added) {
            objects.push_back(added.error().text());
            break;
        }
    }
    return objects;
}

TEST(ObjectSplitter, FindsObjectsHoweverTheyAreCut)
{
    // Braces, an escaped quote and an escaped backslash inside strings must not end an object. The
    // unfinished last one yields neither an object nor an error.
    std::string_view const stream = "{\"a\":[1,{\"}\":\"\\\"]\\\\\"}]} {}\r\n{\n\"b\": \"{\"\n}\n{\"unfinished";
    for (std::size_t const pieceSize : { 1, 2, 3, 7, 1000 })
        EXPECT_THAT(
            split(stream, pieceSize), ElementsAre("{\"a\":[1,{\"}\":\"\\\"]\\\\\"}]}", "{}", "{\n\"b\": \"{\"\n}"));
}

TEST(ObjectSplitter, FailsOnAnythingElseAndOnALargeObject)
{
    EXPECT_THAT(split("{} Error: not signed in", 4), ElementsAre("{}", "expected a JSON object"));
    EXPECT_THAT(split("[{}]", 4), ElementsAre("expected a JSON object"));
    // The object has 18 bytes, over the limit of 10.
    EXPECT_THAT(split("{\"a\":\"0123456789\"}", 4, 10), ElementsAre("the JSON object is too large"));
}

} // namespace
} // namespace zelvik::json
