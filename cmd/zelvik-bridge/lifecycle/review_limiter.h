// Limits what the reviews of one build cost.
#pragma once

#include <string>
#include <string_view>

namespace zelvik::lifecycle {

struct reviewLimiter {
    int ceiling = 11;
    int count = 0;            // reviews started
    bool rateLimited = false; // a review has failed with a rateLimitSignal()

    // Why no further review may start; empty if one may.
    std::string exceeded() const;
};

// Whether a provider's error means that requests will fail for a while: "rate limit", "quota", "overloaded", or empty.
std::string_view rateLimitSignal(std::string_view errorText);

} // namespace zelvik::lifecycle
