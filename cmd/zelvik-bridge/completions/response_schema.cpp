/*
 * Checks model answers against a small part of JSON Schema. A schema is first walked as a
 * definition, which establishes the shape of each keyword, and only then used to validate a value,
 * which relies on those shapes without testing them again. Answers are read by a reader of their
 * own that keeps numbers as text, so integers and enum values are judged by their spelling. Errors
 * carry a path that starts at "$" and grows with each level, such as "$.results[1].status".
 */
#include "completions/response_schema.h"

#include "base/text.h"

#include <algorithm>

namespace zelvik::completions {

using json::Value;
using text::quote;

namespace {

// Recurses into properties and items, so a bad keyword at any depth is found. The name of a type
// is not judged here: {"type":"null"} passes as a definition and fails when a value is validated
// against it.
Result<> walkLifecycleSchemaDefinition(Value const& node)
{
    if (!node.object())
        return fail("schema node is not an object");
    for (auto const& [keyword, value] : *node.object()) {
        if (!text::isOneOf(keyword, { "type", "required", "properties", "additionalProperties", "items", "enum" }))
            return fail("schema keyword {} is unsupported", quote(keyword));
    }
    if (auto const* type = node.find("type"); type && !type->text())
        return fail("schema type is not a string");
    if (auto const* required = node.find("required")) {
        if (!required->array())
            return fail("schema required is not an array");
        if (!std::ranges::all_of(*required->array(), &Value::text))
            return fail("schema required entry is not a string");
    }
    if (auto const* additional = node.find("additionalProperties"); additional && !additional->boolean())
        return fail("schema additionalProperties is not a boolean");
    if (auto const* allowed = node.find("enum"); allowed && !allowed->array())
        return fail("schema enum is not an array");
    if (auto const* properties = node.find("properties")) {
        if (!properties->object())
            return fail("schema properties is not an object");
        // Property names are free, since only their values are schema nodes. A property may be
        // called "minLength" although the keyword is refused.
        for (auto const& [name, property] : *properties->object())
            TRY(walkLifecycleSchemaDefinition(property));
    }
    if (auto const* items = node.find("items"))
        TRY(walkLifecycleSchemaDefinition(*items));
    return {};
}

// Reads a value but keeps its numbers as they are written, because 3.0 is not an integer here and 1.0 is not 1.
Value readAnswer(json::Reader& reader)
{
    switch (reader.next()) {
    case json::Reader::Kind::Number:
        // The raw text is encoded again unchanged, so a number of 30 digits loses nothing.
        return json::Raw { std::string(reader.skipValue()) };
    case json::Reader::Kind::List: {
        json::Array list;
        for (reader.enter('['); reader.more(']');)
            list.push_back(readAnswer(reader));
        return list;
    }
    case json::Reader::Kind::Map: {
        json::Object members;
        for (reader.enter('{'); reader.more('}');) {
            auto key = reader.readKey();
            // If a key is repeated, its last value counts.
            members.insert_or_assign(std::move(key), readAnswer(reader));
        }
        return members;
    }
    default:
        return reader.readValue();
    }
}

// A number of the answer, as it is written; empty for any other value.
std::string numberText(Value const& value)
{
    // A boolean is recognised by its presence and not by its value, so false is no number either.
    // What remains is the raw text that readAnswer has stored.
    bool const isOther = value.isNull() || value.boolean() || value.text() || value.array() || value.object();
    return isOther ? "" : json::encode(value);
}

// How enum values are compared: the text "1" equals the number 1.
std::string plainText(Value const& value)
{
    // A number keeps its spelling in the answer, so 1.0 doesn't equal the schema's 1, which is
    // encoded as "1".
    return value.text() ? *value.text() : json::encode(value);
}

// Declared early because lists and objects call it for their members, and it calls them in turn.
Result<> validateLifecycleSchemaValue(Value const& schema, Value const& value, std::string const& path);

Result<> validateList(Value const& schema, Value const& value, std::string const& path)
{
    // Tested before the items: for {"type":"array"}, the answer {} is reported as no array, and []
    // as a schema that lacks items.
    if (!value.array())
        return fail("{} must be an array", path);
    auto const* const items = schema.find("items");
    if (!items)
        return fail("array schema requires items");
    for (std::size_t i = 0; i < value.array()->size(); ++i)
        TRY(validateLifecycleSchemaValue(*items, (*value.array())[i], fmt::format("{}[{}]", path, i)));
    return {};
}

Result<> validateObject(Value const& schema, Value const& value, std::string const& path)
{
    if (!value.object())
        return fail("{} must be an object", path);
    if (auto const* required = schema.find("required")) {
        // The definition's check guarantees an array of strings, so neither pointer is tested
        // here.
        for (auto const& name : *required->array()) {
            if (!value.find(*name.text()))
                return fail("{}.{} is required", path, *name.text());
        }
    }
    auto const* const properties = schema.find("properties");
    auto const* const additional = schema.find("additionalProperties");
    for (auto const& [name, member] : *value.object()) {
        // An unlisted member is ignored unless additionalProperties is present and false. Its
        // value is then not looked at.
        if (auto const* property = properties ? properties->find(name) : nullptr)
            TRY(validateLifecycleSchemaValue(*property, member, fmt::format("{}.{}", path, name)));
        else if (additional && additional->boolean() == false)
            return fail("{}.{} is not allowed", path, name);
    }
    return {};
}

// The schema's definition has been checked.
Result<> validateLifecycleSchemaValue(Value const& schema, Value const& value, std::string const& path)
{
    // Applies with or without a type, and before it, so a value of the wrong type that is also not
    // in the enum gets the enum's error.
    if (auto const* allowed = schema.find("enum")) {
        auto const isSame = [text = plainText(value)](Value const& entry) { return plainText(entry) == text; };
        if (std::ranges::none_of(*allowed->array(), isSame))
            return fail("{} is not an allowed enum value", path);
    }
    // Without a type, or with an empty one, any value passes from here on. The keywords for
    // objects and lists take effect only with their type.
    auto const type = schema.textAt("type");
    if (type.empty())
        return {};
    if (type == "array")
        return validateList(schema, value, path);
    if (type == "object")
        return validateObject(schema, value, path);

    auto const number = numberText(value);
    if (type == "string" && !value.text())
        return fail("{} must be a string", path);
    if (type == "boolean" && !value.boolean())
        return fail("{} must be a boolean", path);
    if (type == "number" && number.empty())
        return fail("{} must be a number", path);
    // Judged by the text alone: -3 passes, 3.0 and 3e0 don't, and there is no limit on the size.
    if (type == "integer" && (number.empty() || number.find_first_of(".eE") != std::string::npos))
        return fail("{} must be an integer", path);
    // Known types whose value fits get this far as well, so the name has to be tested before
    // success is reported.
    if (!text::isOneOf(type, { "string", "boolean", "number", "integer" }))
        return fail("schema type {} is unsupported", quote(type));
    return {};
}

} // namespace

Result<> validateLifecycleSchemaDefinition(std::string_view schema)
{
    return walkLifecycleSchemaDefinition(TRY(json::decode(schema)));
}

Result<> validateLifecycleStructuredOutput(std::string_view schema, std::string_view answer)
{
    json::Reader reader(answer);
    auto const value = readAnswer(reader);
    // Also catches text after the value, as in "{} done". The schema is decoded later, so a broken
    // answer is reported first.
    if (!reader.finish())
        return fail("lifecycle runtime returned invalid JSON");
    auto const definition = TRY(within("decode lifecycle response schema", json::decode(schema)));
    // Must come before the validation, which dereferences the keywords' values unchecked.
    TRY(walkLifecycleSchemaDefinition(definition));
    return within("lifecycle runtime output does not match its JSON Schema",
        validateLifecycleSchemaValue(definition, value, "$"));
}

} // namespace zelvik::completions
