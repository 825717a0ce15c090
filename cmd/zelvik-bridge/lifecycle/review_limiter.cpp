#include "lifecycle/review_limiter.h"

#include "base/text.h"

#include <algorithm>
#include <fmt/core.h>

namespace zelvik::lifecycle {

namespace {

struct Signal {
    std::string_view name;
    std::initializer_list<std::string_view> tokens;
};

Signal const signals[] = {
    { "rate limit", { "rate limit", "rate_limit", "rate-limit", "429", "too many requests" } },
    { "quota", { "quota", "usage limit", "insufficient_quota", "out of credit", "billing" } },
    { "overloaded", { "overloaded", "529", "503", "capacity" } },
};

} // namespace

std::string reviewLimiter::exceeded() const
{
    if (rateLimited)
        return "Code review paused: the review model reported a rate limit. Skipping further review to protect your "
               "subscription.";
    if (count >= ceiling)
        return fmt::format(
            "Code review limit reached ({} per build). Skipping further review to protect your subscription.", ceiling);
    return {};
}

std::string_view rateLimitSignal(std::string_view errorText)
{
    auto const lower = text::toLower(errorText);
    for (auto const& signal : signals) {
        if (std::ranges::any_of(signal.tokens, [&](std::string_view token) { return lower.contains(token); }))
            return signal.name;
    }
    return {};
}

} // namespace zelvik::lifecycle
