// What went wrong when a coding tool fails, judged by its output.
#pragma once

#include <string_view>

namespace zelvik::agentcli {

struct CLIErrorClass {
    std::string_view code; // "cli_missing", "cli_auth", "cli_usage", "cli_overloaded" or "cli_error"
    std::string_view hint; // what the user can do
};

// `error` is how the process failed; it may be empty.
CLIErrorClass classifyCLIError(std::string_view output, std::string_view error);

} // namespace zelvik::agentcli
