// Why an AI provider or a coding tool could not do its work, as a code for which the pages have a sentence.
#pragma once

#include <string_view>

namespace zelvik::airuntimeprotocol {

namespace FailureCode {
inline constexpr std::string_view diskFull = "disk_full";
inline constexpr std::string_view contextTooLong = "context_too_long";
inline constexpr std::string_view signedOut = "authentication_failed";
inline constexpr std::string_view overLimit = "rate_limit";
inline constexpr std::string_view overloaded = "overloaded";
inline constexpr std::string_view localModelsDisabled = "local_models_disabled";
inline constexpr std::string_view noLocalModel = "no_local_model";
}

// Judges an error message in the tool's or the provider's own words. Empty if it names none of the first five causes.
std::string_view failureCodeOf(std::string_view message);

} // namespace zelvik::airuntimeprotocol
