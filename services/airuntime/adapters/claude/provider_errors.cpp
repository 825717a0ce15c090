#include "services/airuntime/adapters/claude/provider_errors.h"

#include "base/text.h"
#include "lib/airuntimeprotocol/redaction.h"

namespace zelvik::airuntime::claude {

namespace {

constexpr std::string_view failed = "Claude execution failed";
constexpr std::string_view signedOut = "Claude authentication is required";
constexpr std::string_view rateLimited = "Claude is temporarily rate limited";

struct ErrorCode {
    std::string_view code;
    std::string_view message;
};

constexpr ErrorCode errorCodes[] = {
    { "max_turns", "Claude reached the configured turn limit" },
    { "max_budget", "Claude reached the configured budget limit" },
    { "overloaded", "Claude is temporarily overloaded" },
    { "context_too_long", "The conversation is too long for Claude" },
    { "rate_limit", rateLimited },
    { "server_error", failed },
    { "billing_error", "Claude billing access is unavailable" },
    { "invalid_request", failed },
    { "model_not_found", "The selected Claude model is unavailable" },
    { "max_output_tokens", failed },
    { "authentication_failed", signedOut },
    { "oauth_org_not_allowed", signedOut },
};

ErrorCode findCode(std::string_view code)
{
    for (auto const& known : errorCodes) {
        if (text::equalsIgnoringCase(text::trim(code), known.code))
            return known;
    }
    return { "provider", failed };
}

} // namespace

std::string safeCode(std::string_view code)
{
    return std::string(findCode(code).code);
}

std::string sanitizeProviderError(std::string_view code)
{
    return std::string(findCode(code).message);
}

Error sanitizeError(Error const& error)
{
    if (error.is(Cause::Cancelled) || error.is(Cause::DeadlineExceeded))
        return error;
    // A folder named "authors" says nothing about the sign-in.
    auto const words = text::toLower(airuntimeprotocol::replaceAbsolutePaths(
        airuntimeprotocol::sanitizeRuntimeSecrets(error.text()), [](auto) { return "[path]"; }));
    if (words.contains("auth"))
        return Error(std::string(signedOut));
    return Error(std::string(words.contains("rate limit") ? rateLimited : "Claude request failed"));
}

} // namespace zelvik::airuntime::claude
