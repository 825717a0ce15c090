#include "mcp/tool.h"

#include <gtest/gtest.h>

namespace zelvik::mcp {
namespace {

TEST(ToolArguments, ReadsNumbersLeniently)
{
    struct {
        json::Value value;
        std::int64_t result;
    } const cases[] = {
        { 7.9, 7 },
        { -7.9, -7 },
        { " 15 ", 15 },
        { "+3", 3 },
        { "-3", -3 },
        { "3.5", 10 },
        { "+-3", 10 },
        { "", 10 },
        { true, 10 },
        { nullptr, 10 },
        { json::Array { 1 }, 10 },
        { 1e300, INT64_MAX },
        { -1e300, INT64_MIN },
        { UINT64_MAX, INT64_MAX },
        { "99999999999999999999", INT64_MAX },
    };
    for (auto const& [value, result] : cases)
        EXPECT_EQ(intArg({ { "n", value } }, "n", 10), result) << json::encode(value);
    EXPECT_EQ(intArg({}, "n", 10), 10);
}

TEST(ToolDefinition, DescribesItsArgumentsAsJsonSchema)
{
    auto const painting = defineTool("paint", "Paints.",
        { { "colour", "string", "Which one.", true, {}, { "red", "blue" } },
            { "coats", "integer", "How many.", false, 2 } });
    EXPECT_EQ(json::encode(painting),
        R"({"description":"Paints.","inputSchema":{"properties":{)"
        R"("coats":{"default":2,"description":"How many.","type":"integer"},)"
        R"("colour":{"description":"Which one.","enum":["red","blue"],"type":"string"}},)"
        R"("required":["colour"],"type":"object"},"name":"paint"})");
    EXPECT_EQ(json::encode(defineTool("rest", "Rests.", {})),
        R"({"description":"Rests.","inputSchema":{"properties":{},"type":"object"},"name":"rest"})");
}

} // namespace
} // namespace zelvik::mcp
