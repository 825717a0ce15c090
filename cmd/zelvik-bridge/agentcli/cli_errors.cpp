/*
 * Sorts a failure into a class by searching the tool's output and the process error for known
 * phrases. The rules are tried in order, and the first with a matching phrase decides. Only if
 * none matches is the shared failure-code detection asked about an overload; whatever remains is
 * the general error.
 */
#include "agentcli/cli_errors.h"

#include "base/text.h"
#include "lib/airuntimeprotocol/failure_code.h"

#include <algorithm>
#include <fmt/core.h>
#include <span>

namespace zelvik::agentcli {
namespace {

// Callers rely on the code that each of these phrases leads to.
constexpr std::string_view missing[]
    = { "command not found", "not found on path", "no such file", "executable file not found" };
// Write phrases in lower case, because the text is lowered before the search and the comparison is
// exact.
constexpr std::string_view signedOut[] = { "not signed in", "unauthorized", "invalid api key", "invalid token",
    "authentication", "please log in", "login", "oauth", "401", "403" };
constexpr std::string_view overLimit[] = { "rate limit", "usage limit", "quota", "insufficient credit",
    "credit balance", "subscription", "upgrade your plan", "429" };

struct Rule {
    std::span<std::string_view const> phrases;
    CLIErrorClass result;
};

// The order is the priority: "Not signed in: rate limit of guests reached" matches the second and
// the third rule and gives cli_auth.
constexpr Rule rules[] = {
    { missing, { "cli_missing", "The CLI could not be found. Make sure it is installed and on your PATH." } },
    { signedOut, { "cli_auth", "You may need to sign in to the CLI again. Open the terminal to re-authenticate." } },
    { overLimit, { "cli_usage", "You may have hit a usage or rate limit. Open the terminal to check your plan." } },
};

} // namespace

CLIErrorClass classifyCLIError(std::string_view output, std::string_view error)
{
    // Both parts are searched as one text, so with an empty output the process error alone can
    // decide.
    auto const text = text::toLower(fmt::format("{} {}", output, error));
    for (auto const& [phrases, result] : rules) {
        if (std::ranges::any_of(phrases, [&](auto phrase) { return text.contains(phrase); }))
            return result;
    }
    if (airuntimeprotocol::failureCodeOf(text) == airuntimeprotocol::FailureCode::overloaded)
        return { "cli_overloaded", "The service behind the CLI is overloaded. Try again later." };
    return { "cli_error", "The assistant could not complete. Open the terminal to see what the CLI reported." };
}

} // namespace zelvik::agentcli
