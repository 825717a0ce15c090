// The errors of the adapter registry and the ledger that callers tell apart.
#pragma once

#include "base/result.h"

namespace zelvik::runtime {

// No such adapter, no such row in the caller's scope, or a row that is not in the state that the change needs.
inline constexpr ErrorKind errLocalRuntimeNotFound { "local AI runtime resource not found" };

inline constexpr ErrorKind errLocalRuntimeSegmentTransitionInvalid { "local AI runtime segment transition is invalid" };
inline constexpr ErrorKind errLocalRuntimeSegmentTransitionConflict {
    "local AI runtime segment transition conflicts with current state"
};

// A repeated admission names another provider or model. The error's detail is a localRuntimeSegmentMismatchError.
inline constexpr ErrorKind errLocalRuntimeAdmissionSegmentMismatch {
    "AI runtime admission does not match the active segment"
};

struct localRuntimeSegmentMismatchError {
    std::string ActiveSegmentID;
};

inline constexpr ErrorKind errAIRuntimeDescribeBudget { "provider did not answer inside the health budget" };

} // namespace zelvik::runtime
