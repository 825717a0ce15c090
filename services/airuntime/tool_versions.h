// Compares the versions that provider tools report.
#pragma once

#include "lib/airuntimeprotocol/provider_instance.h"

namespace zelvik::airuntime {

// The first three runs of digits: "codex-cli 0.46.0" gives 0, 46, 0. A run that is too long gives the largest integer.
std::vector<std::int64_t> numericVersionParts(std::string_view);

// -1, 0 or 1. A missing part counts as 0, so 2.1 equals 2.1.0.
int compareManagedVersion(std::string_view left, std::string_view right);

// The same for the first `count` parts.
int compareManagedVersionPrecision(std::string_view left, std::string_view right, std::size_t count);

// Compares at the maximum's precision: with the maximum 1.18, 1.18.5 is not beyond it and 1.19.0 is.
bool managedBeyondTestedMaximum(airuntimeprotocol::AdapterHealth const&);

// Whether the candidate is a later version; false for a blank one.
bool newerVersion(std::string_view candidate, std::string_view current);

// The version in the output of `--version`: "claude 2.1.3 (Claude Code)" gives "2.1.3". Empty if there is none.
std::string extractCLIField(std::string_view output);

} // namespace zelvik::airuntime
