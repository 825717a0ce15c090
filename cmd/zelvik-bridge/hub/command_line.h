// The command line of zelvik-bridge.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace zelvik {

struct CommandLine {
    std::string mode = "stdio";
    std::string runtime = "desktop";
    std::string config;
    std::string mcpContext;
    std::int64_t port = 0;
    bool verbose = false;
    bool version = false;
};

// Why there is nothing to run: what to print on standard error, and the exit status.
struct CommandLineEnd {
    std::string message;
    int status = 0;
};

// The arguments after the program's name. One or two dashes; a value behind "=" or as the next argument; a boolean
// alone means true. The first argument that is no flag ends the flags.
std::variant<CommandLine, CommandLineEnd> parseCommandLine(std::vector<std::string> const& arguments);

} // namespace zelvik
