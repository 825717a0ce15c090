// Choosing a provider: the list of providers, admitting a session on one, and switching a session to another.
#pragma once

#include "base/log.h"
#include "sessions/caller.h"

namespace zelvik::sessions {

// For a list of providers. It then reports the others as unavailable.
inline constexpr Duration providerListTimeout = std::chrono::seconds(4);

class Admissions {
public:
    Admissions(runtime::Runtime& runtime, Log& diagnostics)
        : runtime_(runtime)
        , diagnostics_(diagnostics)
    {
    }

    // The instances that run on this desktop, sorted by id.
    Result<std::vector<airuntimeprotocol::ProviderInstance>> desktopProviders(Context const&);

    // Also fails with errLocalRuntimeAdmissionSegmentMismatch.
    Result<runtime::localAIRuntimeAdmission> admit(
        Context const&, Caller const&, runtime::localAIRuntimeAdmissionRequest const&);

    Result<runtime::localAIRuntimeAdmission> switchSegment(Context const&, Caller const&, std::string_view sessionId,
        runtime::localAIRuntimeSegmentTransitionRequest const&);

private:
    runtime::Runtime& runtime_;
    Log& diagnostics_;
};

} // namespace zelvik::sessions
