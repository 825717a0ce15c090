#include "mcp/tool.h"

#include "base/text.h"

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
