#include "agentcli/cli_errors.h"

#include "base/text.h"
#include "lib/airuntimeprotocol/failure_code.h"

#include <algorithm>
#include <fmt/core.h>

namespace zelvik::agentcli {

namespace FailureCode = airuntimeprotocol::FailureCode;

namespace {

constexpr std::string_view missing[]
    = { "command not found", "not found on path", "no such file", "executable file not found" };
constexpr CLIErrorClass notFound
    = { "cli_missing", "The CLI could not be found. Make sure it is installed and on your PATH." };

struct Rule {
    std::string_view cause;
    CLIErrorClass result;
};

constexpr Rule rules[] = {
    { FailureCode::signedOut,
        { "cli_auth", "You may need to sign in to the CLI again. Open the terminal to re-authenticate." } },
    { FailureCode::overLimit,
        { "cli_usage", "You may have hit a usage or rate limit. Open the terminal to check your plan." } },
    { FailureCode::overloaded, { "cli_overloaded", "The service behind the CLI is overloaded. Try again later." } },
};

} // namespace

CLIErrorClass classifyCLIError(std::string_view output, std::string_view error)
{
    auto const text = fmt::format("{} {}", output, error);
    if (std::ranges::any_of(missing, [&, lower = text::toLower(text)](auto phrase) { return lower.contains(phrase); }))
        return notFound;
    auto const rule = std::ranges::find(rules, airuntimeprotocol::failureCodeOf(text), &Rule::cause);
    if (rule != std::end(rules))
        return rule->result;
    return { "cli_error", "The assistant could not complete. Open the terminal to see what the CLI reported." };
}

} // namespace zelvik::agentcli
