// Compares the versions that provider tools report.
#pragma once

#include "lib/airuntimeprotocol/provider_instance.h"

namespace zelvik::airuntime {

// The first three runs of digits: "codex-cli 0.46.0" gives 0, 46, 0. A run that is too long gives the largest integer.
std::vector<std::int64_t> numericVersionParts(std::string_view);

// -1, 0 or 1 by the first `count` parts. A missing part counts as 0, so 2.1 equals 2.1.0.
int compareManagedVersionPrecision(std::string_view left, std::string_view right, std::size_t count);

// Compares at the maximum's precision: with the maximum 1.18, 1.18.5 is not beyond it and 1.19.0 is.
bool managedBeyondTestedMaximum(airuntimeprotocol::AdapterHealth const&);

} // namespace zelvik::airuntime
