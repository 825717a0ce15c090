/*
 * Pins down the accepted part of JSON Schema and the exact error texts. One table holds
 * definitions, another pairs schemas with answers, and the last test feeds in answers that are not
 * a single JSON value. An empty error in a table means success.
 */
#include "completions/response_schema.h"

#include "base/text.h"
#include "testing/error_text.h"

#include <gtest/gtest.h>

namespace zelvik::completions {
namespace {

using testing::errorText;

TEST(ResponseSchema, RefusesADefinitionBeyondTheSubset)
{
    struct Case {
        char const* schema;
        char const* error;
    };
    // Each refused schema has one flaw, and the "$ref" lies two levels down to show that the walk
    // goes deep. The last two are accepted as definitions although answers to them fail in the
    // next test.
    Case const cases[] = {
        { R"({"type":"object","minLength":3})", R"(schema keyword "minLength" is unsupported)" },
        { R"({"type":["string"]})", "schema type is not a string" },
        { R"({"required":"a"})", "schema required is not an array" },
        { R"({"required":["a",1]})", "schema required entry is not a string" },
        { R"({"additionalProperties":{}})", "schema additionalProperties is not a boolean" },
        { R"({"enum":"a"})", "schema enum is not an array" },
        { R"({"properties":[]})", "schema properties is not an object" },
        { R"({"properties":{"a":{"type":"array","items":{"$ref":"#"}}}})", R"(schema keyword "$ref" is unsupported)" },
        { R"({"items":true})", "schema node is not an object" },
        { R"({"type":"null"})", "" },
        { R"({"type":"array"})", "" },
    };
    for (auto const& [schema, error] : cases)
        EXPECT_EQ(errorText(validateLifecycleSchemaDefinition(schema)), error) << schema;
}

TEST(ResponseSchema, ChecksAnswers)
{
    // A closed object: any member besides "html" is an error.
    constexpr char page[]
        = R"({"type":"object","required":["html"],"properties":{"html":{"type":"string"}},"additionalProperties":false})";
    // Open at the top, so the answer's extra member "more" passes, while the enum inside the list
    // is still checked for every entry.
    constexpr char verdicts[]
        = R"({"properties":{"results":{"type":"array","items":{"type":"object","properties":{"status":{"enum":["met"]}}}}},"type":"object"})";
    struct Case {
        char const* schema;
        std::string answer;
        char const* error; // after "lifecycle runtime output does not match its JSON Schema: "
    };
    // The integer cases show that the spelling decides: 3.0 and 3e0 are refused although their
    // value is whole, and a number too long for 64 bits is accepted. An enum matches the text "1"
    // with the number 1, but not 1 with 1.0.
    Case const cases[] = {
        { page, R"( {"html":"<p>"} )", "" },
        { page, "{}", "$.html is required" },
        { page, R"({"html":"","note":1})", "$.note is not allowed" },
        { page, R"({"html":1})", "$.html must be a string" },
        { page, "[]", "$ must be an object" },
        { verdicts, R"({"results":[{"status":"met"},{"status":"MET"}],"more":null})",
            "$.results[1].status is not an allowed enum value" },
        { verdicts, R"({"results":{}})", "$.results must be an array" },
        { R"({"type":"integer"})", "-3", "" },
        { R"({"type":"integer"})", "123456789012345678901234567890", "" },
        { R"({"type":"integer"})", "3.0", "$ must be an integer" },
        { R"({"type":"integer"})", "3e0", "$ must be an integer" },
        { R"({"type":"integer"})", R"("3")", "$ must be an integer" },
        { R"({"type":"number"})", "3e0", "" },
        { R"({"type":"number"})", "null", "$ must be a number" },
        { R"({"type":"boolean"})", "0", "$ must be a boolean" },
        { R"({"enum":[1,2]})", "1", "" },
        { R"({"enum":[1,2]})", "1.0", "$ is not an allowed enum value" },
        { R"({"enum":["1"]})", "1", "" },
        { R"({"type":"array"})", "[]", "array schema requires items" },
        { R"({"type":"array"})", "{}", "$ must be an array" },
        { R"({"type":"null"})", "null", R"(schema type "null" is unsupported)" },
        { R"({"type":""})", "null", "" },
    };
    for (auto const& [schema, answer, error] : cases) {
        // A success has no text at all, so the prefix is added just for the cases that fail.
        auto const prefix = *error ? "lifecycle runtime output does not match its JSON Schema: " : "";
        EXPECT_EQ(errorText(validateLifecycleStructuredOutput(schema, answer)), std::string(prefix) + error)
            << schema << answer;
    }
}

TEST(ResponseSchema, TakesExactlyOneValue)
{
    // The schema {} accepts any value, so these errors can come only from reading the answer. The
    // last answer opens 100000 lists and closes none.
    for (std::string const& answer :
        std::vector<std::string> { "", "{} done", "```json\n{}\n```", "{", std::string(100'000, '[') })
        EXPECT_EQ(
            errorText(validateLifecycleStructuredOutput("{}", answer)), "lifecycle runtime returned invalid JSON");
}

} // namespace
} // namespace zelvik::completions
