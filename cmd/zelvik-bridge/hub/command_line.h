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

// The result for --help or a usage error: the text for standard error, and the exit status.
struct CommandLineExit {
    std::string message;
    int status = 0;
};

// Parses the arguments after the program name. A flag has one or two dashes, and its value follows "=" or is the next
// argument; a boolean flag without a value is true. Parsing stops at the first argument that is not a flag.
std::variant<CommandLine, CommandLineExit> parseCommandLine(std::vector<std::string> const& arguments);

} // namespace zelvik
