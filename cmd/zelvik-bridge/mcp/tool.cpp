#include "mcp/tool.h"

#include "base/text.h"

#include <algorithm>
#include <charconv>
#include <limits>

namespace zelvik::mcp {

namespace {

using Limits = std::numeric_limits<std::int64_t>;

std::optional<std::int64_t> parseDecimal(std::string_view text)
{
    text = text::trim(text);
    if (text.starts_with('+') && !text.starts_with("+-"))
        text.remove_prefix(1);
    std::int64_t value = 0;
    auto const [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (end != text.data() + text.size() || error == std::errc::invalid_argument)
        return std::nullopt;
    if (error == std::errc::result_out_of_range)
        return text.starts_with('-') ? Limits::min() : Limits::max();
    return value;
}

std::int64_t truncateTowardZero(double value)
{
    if (value >= 0x1p63)
        return Limits::max();
    if (value < -0x1p63)
        return Limits::min();
    return static_cast<std::int64_t>(value);
}

// The cloud writes null for an empty list, but to clients null is an error.
void removeNulls(json::Value& value)
{
    if (auto* const members = value.object())
        std::erase_if(*members, [](auto const& member) { return member.second.isNull(); });
}

bool isText(json::Value const& value)
{
    return value.text() != nullptr;
}

bool isObject(json::Value const& value)
{
    return value.object() != nullptr;
}

bool areAnnotations(json::Value const& value)
{
    return isObject(value) && std::ranges::all_of(*value.object(), [](auto const& annotation) {
        auto const& [name, setting] = annotation;
        return name == "title" ? isText(setting) : !name.ends_with("Hint") || setting.boolean();
    });
}

bool areTexts(json::Value const& value)
{
    return value.array() && std::ranges::all_of(*value.array(), isText);
}

bool isIcon(json::Value const& value)
{
    auto const* const type = value.find("mimeType");
    auto const* const sizes = value.find("sizes");
    auto const* const theme = value.find("theme");
    return !value.textAt("src").empty() && (!type || isText(*type)) && (!sizes || areTexts(*sizes))
        && (!theme || text::isOneOf(value.textAt("theme"), { "light", "dark" }));
}

bool areIcons(json::Value const& value)
{
    return value.array() && std::ranges::all_of(*value.array(), isIcon);
}

bool isExecution(json::Value const& value)
{
    return isObject(value)
        && (!value.find("taskSupport")
            || text::isOneOf(value.textAt("taskSupport"), { "forbidden", "optional", "required" }));
}

// Whether clients accept this member of a definition. With an `outputSchema`, they would refuse results that don't
// match it.
bool isAccepted(json::Object::value_type const& member)
{
    static constexpr struct {
        std::string_view name;
        bool (*isValid)(json::Value const&);
    } optionalMembers[] = {
        { "title", isText },
        { "annotations", areAnnotations },
        { "icons", areIcons },
        { "execution", isExecution },
        { "_meta", isObject },
        { "outputSchema", [](json::Value const&) { return false; } },
    };
    auto const known = std::ranges::find(optionalMembers, member.first, [](auto const& entry) { return entry.name; });
    return known == std::end(optionalMembers) || known->isValid(member.second);
}

// Removes what clients may refuse and models don't need.
void reduce(toolDefinition& definition)
{
    auto* const members = definition.object();
    if (!members)
        return;
    removeNulls(definition);
    std::erase_if(*members, [](auto const& member) { return !isAccepted(member); });
    if (auto const schema = members->find("inputSchema"); schema != members->end())
        removeNulls(schema->second);
}

bool isComplete(toolDefinition const& definition)
{
    auto const* const schema = definition.find("inputSchema");
    if (text::isBlank(definition.textAt("name")) || !schema || schema->textAt("type") != "object")
        return false;
    auto const* const description = definition.find("description");
    auto const* const properties = schema->find("properties");
    auto const* const required = schema->find("required");
    return (!description || isText(*description))
        && (!properties
            || (isObject(*properties)
                && std::ranges::all_of(*properties->object(), isObject, &json::Object::value_type::second)))
        && (!required || areTexts(*required));
}

std::string withoutPictures(std::string_view text)
{
    std::string rest;
    while (true) {
        auto const start = text.find("data:image/");
        rest += text.substr(0, start);
        if (start == text.npos)
            return rest;
        rest += "(picture)";
        auto const end = text.find_first_of(" \t\r\n\"'()<>\\", start);
        text.remove_prefix(std::min(end, text.size()));
    }
}

void removePictures(json::Value& value)
{
    if (auto const* const text = value.text(); text && text->contains("data:image/"))
        value = withoutPictures(*text);
    if (auto* const items = value.array())
        std::ranges::for_each(*items, removePictures);
    if (auto* const members = value.object()) {
        for (auto& [name, member] : *members)
            removePictures(member);
    }
}

} // namespace

toolDefinition defineTool(
    std::string_view name, std::string_view description, std::vector<ToolArgument> const& arguments)
{
    json::Object properties;
    json::Array required;
    for (auto const& argument : arguments) {
        json::Object property { { "type", argument.type }, { "description", argument.description } };
        if (argument.defaultValue)
            property.emplace("default", *argument.defaultValue);
        if (!argument.choices.empty())
            property.emplace("enum", json::Array(argument.choices.begin(), argument.choices.end()));
        properties.emplace(argument.name, std::move(property));
        if (argument.required)
            required.push_back(argument.name);
    }
    json::Object schema { { "type", "object" }, { "properties", std::move(properties) } };
    if (!required.empty())
        schema.emplace("required", std::move(required));
    return json::Object { { "name", name }, { "description", description }, { "inputSchema", std::move(schema) } };
}

std::vector<toolDefinition> completeDefinitions(std::vector<toolDefinition> definitions, Log& log)
{
    std::ranges::for_each(definitions, reduce);
    std::erase_if(definitions, [&](toolDefinition const& definition) {
        if (isComplete(definition))
            return false;
        log("left out an incomplete tool definition: {}", text::abbreviate(json::encode(definition), 200));
        return true;
    });
    return definitions;
}

mcpResult textResult(std::string text)
{
    return json::Object { { "content",
        json::Array { json::Object { { "type", "text" }, { "text", std::move(text) } } } } };
}

mcpResult errorResult(std::string text)
{
    auto result = textResult(std::move(text));
    result["isError"] = true;
    return result;
}

mcpResult structuredResult(std::string text, json::Value object)
{
    auto result = textResult(std::move(text));
    result["structuredContent"] = object;
    result["_meta"] = std::move(object);
    return result;
}

mcpResult withHint(mcpResult result, Hint const& hint)
{
    if (hint.text.empty())
        return result;
    result["content"].push(json::Object { { "type", "text" }, { "text", hint.text } });
    if (result.find("structuredContent"))
        result["structuredContent"]["hint"] = hint.text;
    return result;
}

mcpResult withoutPictures(mcpResult result)
{
    for (char const* const member : { "content", "structuredContent" }) {
        if (result.find(member))
            removePictures(result[member]);
    }
    return result;
}

std::int64_t intArg(json::Object const& arguments, std::string_view key, std::int64_t defaultValue)
{
    auto const argument = arguments.find(key);
    if (argument == arguments.end())
        return defaultValue;
    auto const& value = argument->second;
    if (auto const integer = value.integer())
        return *integer;
    if (auto const real = value.number())
        return truncateTowardZero(*real);
    if (auto const* text = value.text())
        return parseDecimal(*text).value_or(defaultValue);
    return defaultValue;
}

std::string textArg(json::Object const& arguments, std::string_view key)
{
    auto const argument = arguments.find(key);
    auto const* text = argument == arguments.end() ? nullptr : argument->second.text();
    return text ? *text : std::string();
}

} // namespace zelvik::mcp
