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

// As the real tools were seen to do: they refuse the whole list for one of these.
TEST(ToolDefinition, FromElsewhereBreaksNoClient)
{
    auto const passedOn = [](std::string_view member, std::string_view text) {
        auto definition = json::decode(R"({"name":"tide","inputSchema":{"type":"object"}})").value();
        auto const value = json::decode(text).value();
        if (member == "properties" || member == "required")
            definition["inputSchema"][member] = value;
        else
            definition[member] = value;
        auto const left = completeDefinitions({ definition }, silentLog());
        return left.empty() ? "" : json::encode(left[0]);
    };
    std::string const plain = R"({"inputSchema":{"type":"object"},"name":"tide"})";
    for (auto const& [member, value] :
        std::initializer_list<std::pair<char const*, char const*>> { { "required", "null" }, { "properties", "null" },
            { "description", "null" }, { "annotations", "null" }, { "annotations", R"("safe")" },
            { "annotations", R"({"readOnlyHint":"yes"})" }, { "annotations", R"({"title":1})" }, { "title", "5" },
            { "_meta", "[]" }, { "icons", "{}" }, { "icons", "[{}]" }, { "icons", R"([{"src":"a","sizes":"5"}])" },
            { "icons", R"([{"src":"a","mimeType":7}])" }, { "icons", R"([{"src":"a","theme":"x"}])" },
            { "execution", "1" }, { "execution", R"({"taskSupport":"x"})" },
            { "outputSchema", R"({"type":"object"})" } })
        EXPECT_EQ(passedOn(member, value), plain) << member << value;
    for (auto const& [member, value] : std::initializer_list<std::pair<char const*, char const*>> {
             { "required", R"("a")" }, { "required", "[1]" }, { "properties", "[]" }, { "properties", R"({"a":null})" },
             { "name", R"(" ")" }, { "inputSchema", "{}" }, { "description", "1" } })
        EXPECT_EQ(passedOn(member, value), "") << member << value;
    for (auto const& [member, value] : std::initializer_list<std::pair<std::string, std::string>> {
             { "annotations", R"({"readOnlyHint":true,"title":"Tide"})" }, { "_meta", R"({"a":1})" },
             { "icons",
                 R"([{"mimeType":"image/png","sizes":["48x48"],"src":"https://a.example/tide.png","theme":"dark"}])" },
             { "execution", R"({"taskSupport":"optional"})" }, { "a member of the cloud's own", "1" } })
        EXPECT_EQ(passedOn(member, value), "{\"" + member + "\":" + value + "," + plain.substr(1));
    EXPECT_EQ(passedOn("title", R"("Tide")"), plain.substr(0, plain.size() - 1) + R"(,"title":"Tide"})");
}

TEST(ToolResult, LeavesPicturesOutOfTexts)
{
    auto result
        = textResult(R"({"src":"data:image/png;base64,iVBO/+=="} ![x](data:image/gif;base64,R0) the data:image)");
    result["structuredContent"] = json::Object { { "pages", json::Array { "![](data:image/png;base64,iVBO/+==)" } } };
    EXPECT_EQ(json::encode(withoutPictures(std::move(result))),
        R"x({"content":[{"text":"{\"src\":\"(picture)\"} ![x]((picture)) the data:image","type":"text"}],)x"
        R"x("structuredContent":{"pages":["![]((picture))"]}})x");
}

} // namespace
} // namespace zelvik::mcp
