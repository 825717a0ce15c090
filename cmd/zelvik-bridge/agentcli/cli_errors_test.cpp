/*
 * Checks the class that typical failures lead to, among them texts that match more than one rule.
 */
#include "agentcli/cli_errors.h"

#include <gtest/gtest.h>

namespace zelvik::agentcli {
namespace {

TEST(CLIErrors, TheFirstMatchingClassWins)
{
    // The first case contains both "command not found" and "login", the fourth both "not signed
    // in" and "rate limit"; the earlier rule has to win. "Usage Limit" shows that case is ignored,
    // and the empty outputs that the error is searched too.
    struct {
        char const* output;
        char const* error;
        char const* code;
    } const cases[] = {
        { "bash: codex: command not found; try login", "exit status 127", "cli_missing" },
        { "Error: 401 Unauthorized", "exit status 1", "cli_auth" },
        { "You have hit your Usage Limit", "exit status 1", "cli_usage" },
        { "Not signed in: rate limit of guests reached", "exit status 1", "cli_auth" },
        { "API Error: 529 Overloaded", "exit status 1", "cli_overloaded" },
        { "", "exec: executable file not found in $PATH", "cli_missing" },
        { "", "exit status 1", "cli_error" },
    };
    for (auto const& [output, error, code] : cases)
        EXPECT_EQ(classifyCLIError(output, error).code, code) << output;
}

} // namespace
} // namespace zelvik::agentcli
