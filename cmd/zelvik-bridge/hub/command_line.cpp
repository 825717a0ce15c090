#include "hub/command_line.h"

#include "base/number.h"
#include "base/text.h"

#include <algorithm>
#include <fmt/core.h>
#include <optional>

namespace zelvik {

namespace {

using Target = std::variant<std::string CommandLine::*, std::int64_t CommandLine::*, bool CommandLine::*>;

struct Flag {
    std::string_view name;
    Target target;
    std::string_view usage;
};

// In the order of the usage list.
Flag const flags[] = {
    { "config", &CommandLine::config,
        "Path to config file (default: platform-standard ~/.config/zelvik/config.toml on Linux/macOS, "
        "%APPDATA%/Zelvik/config.toml on Windows)" },
    { "mcp-context", &CommandLine::mcpContext, "Path to a one-time MCP process context envelope" },
    { "mode", &CommandLine::mode, "Run mode: stdio (MCP over stdin/stdout) or daemon (HTTP localhost server)" },
    { "port", &CommandLine::port,
        "TCP port for daemon mode. 0 = ephemeral; the chosen port is written to the config file as bridge.port for the "
        "web app and AI clients to discover." },
    { "runtime", &CommandLine::runtime, "Runtime profile: desktop or hosted" },
    { "v", &CommandLine::verbose, "Verbose logging to stderr" },
    { "version", &CommandLine::version, "Print version and exit" },
};

std::string usage()
{
    std::string text = "Usage of zelvik-bridge:\n";
    CommandLine const defaults;
    for (auto const& [name, target, description] : flags) {
        std::string_view kind;
        std::string defaultText;
        if (auto const* member = std::get_if<std::string CommandLine::*>(&target)) {
            kind = " string";
            if (auto const& value = defaults.*(*member); !value.empty())
                defaultText = fmt::format(" (default {})", text::quote(value));
        } else if (std::holds_alternative<std::int64_t CommandLine::*>(target)) {
            kind = " int";
        }
        text += fmt::format("  -{}{}\n    \t{}{}\n", name, kind, description, defaultText);
    }
    return text;
}

std::optional<bool> parseBoolean(std::string_view value)
{
    static constexpr std::string_view yes[] = { "1", "t", "T", "true", "TRUE", "True" };
    static constexpr std::string_view no[] = { "0", "f", "F", "false", "FALSE", "False" };
    if (std::ranges::find(yes, value) != std::end(yes))
        return true;
    if (std::ranges::find(no, value) != std::end(no))
        return false;
    return std::nullopt;
}

std::optional<std::int64_t> parseInteger(std::string_view value)
{
    if (value.starts_with('+'))
        value.remove_prefix(1);
    return text::toNumber<std::int64_t>(value);
}

bool store(CommandLine& line, Target const& target, std::string const& value)
{
    if (auto const* member = std::get_if<std::string CommandLine::*>(&target)) {
        line.*(*member) = value;
        return true;
    }
    if (auto const* member = std::get_if<std::int64_t CommandLine::*>(&target)) {
        auto const number = parseInteger(value);
        line.*(*member) = number.value_or(0);
        return number.has_value();
    }
    auto const boolean = parseBoolean(value);
    line.*std::get<bool CommandLine::*>(target) = boolean.value_or(false);
    return boolean.has_value();
}

CommandLineExit usageError(std::string message)
{
    return { message + "\n" + usage(), 2 };
}

} // namespace

std::variant<CommandLine, CommandLineExit> parseCommandLine(std::vector<std::string> const& arguments)
{
    CommandLine line;
    for (auto argument = arguments.begin(); argument != arguments.end(); ++argument) {
        std::string_view word = *argument;
        if (word.size() < 2 || word[0] != '-' || word == "--")
            break;
        word.remove_prefix(word.starts_with("--") ? 2 : 1);
        auto const equals = word.find('=');
        auto const name = word.substr(0, equals);
        if (name.empty() || name[0] == '-')
            return usageError(fmt::format("bad flag syntax: {}", *argument));

        auto const flag = std::ranges::find(flags, name, &Flag::name);
        if (flag == std::end(flags)) {
            if (name == "h" || name == "help")
                return CommandLineExit { usage(), 0 };
            return usageError(fmt::format("flag provided but not defined: -{}", name));
        }

        std::string value;
        if (equals != std::string_view::npos)
            value = word.substr(equals + 1);
        else if (std::holds_alternative<bool CommandLine::*>(flag->target))
            value = "true";
        else if (std::next(argument) == arguments.end())
            return usageError(fmt::format("flag needs an argument: -{}", name));
        else
            value = *++argument;

        if (!store(line, flag->target, value))
            return usageError(fmt::format("invalid value {} for flag -{}", text::quote(value), name));
    }
    return line;
}

} // namespace zelvik
