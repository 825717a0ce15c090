// Reads the answer of a lifecycle completion from the provider's events.
#pragma once

#include "lib/airuntimeprotocol/execution_request.h"
#include "runs/lifecycle_evidence.h"

namespace zelvik::completions {

// Records why the completion has failed, in place of an earlier reason, and returns the error.
std::unexpected<Error> failWith(runs::lifecycleCompletionResult&, std::string code, Error);

class CompletionEvents {
public:
    using Event = airuntimeprotocol::EventEnvelope;

    CompletionEvents(airuntimeprotocol::ExecutionRequest const& request, runs::lifecycleCompletionResult& result)
        : request_(request)
        , result_(result)
    {
    }

    // Fails if the event does not belong to the request or is out of order.
    Result<> validateLifecycleCompletionEvent(Event const&);

    // Updates the result. Fails if the provider wants to ask the user.
    Result<> apply(Event const&);

    // Call this at the end of the stream. Fails unless the result is a complete answer that matches the schema, if
    // there is one.
    Result<> finish(std::string_view schema);

private:
    airuntimeprotocol::ExecutionRequest const& request_;
    runs::lifecycleCompletionResult& result_;
    std::uint64_t lastSequence_ = 0;
};

} // namespace zelvik::completions
