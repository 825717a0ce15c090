// Parses and orders Semantic Versioning 2.0.0 versions.
#pragma once

#include "base/result.h"

#include <array>
#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

namespace zelvik {

struct SemanticVersion {
    std::array<std::uint64_t, 3> numbers {}; // major, minor, patch
    std::string pre_release;
    std::string build;

    // Strict: no leading "v", no leading zeros, no white space.
    static Result<SemanticVersion> parse(std::string_view);

    // Build metadata is compared last: "1.0.80+build.7" is newer than "1.0.80".
    std::strong_ordering operator<=>(SemanticVersion const&) const;
    bool operator==(SemanticVersion const& other) const { return (*this <=> other) == 0; }
};

} // namespace zelvik
