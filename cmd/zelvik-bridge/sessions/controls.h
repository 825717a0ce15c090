// What the user can do to a running turn: answer its approvals and questions, steer it, interrupt it.
#pragma once

#include "base/log.h"
#include "sessions/caller.h"
#include "sessions/running_turns.h"

namespace zelvik::sessions {

inline constexpr Duration localAIRuntimeControlTimeout = std::chrono::seconds(15);
// A provider asks its tool for its state. One that hangs must not delay the interrupt for long.
inline constexpr Duration localAIRuntimeDescribeTimeout = std::chrono::seconds(1);

using runtime::InteractionID;
std::string logFields(InteractionID const&); // session=… request=… kind=…

struct ControlRequest {
    std::string SegmentID;
    std::string Input; // for steering

    static constexpr auto fields = json::fields(
        json::field("SegmentID", &ControlRequest::SegmentID), json::optional("Input", &ControlRequest::Input));
};

class TurnControls {
public:
    TurnControls(runtime::Runtime& runtime, RunningTurns const& running, Log& diagnostics)
        : runtime_(runtime)
        , running_(running)
        , diagnostics_(diagnostics)
    {
    }

    // Passes the answer to the provider once; a later answer succeeds and does nothing. When the provider refuses it,
    // the request is pending again.
    Result<> resolve(Context const&, Caller const&, InteractionID const&, runtime::localAIRuntimeResolution);

    // The operation is "steer" or "interrupt". It reaches the provider even when the client leaves. An interrupt always
    // ends a turn that runs, within seconds.
    Result<> control(
        Context const&, Caller const&, std::string_view sessionId, std::string_view operation, ControlRequest const&);

private:
    Result<> validateApproval(InteractionID const&, runtime::localAIRuntimeResolution&);
    Result<> finishResolution(InteractionID const&, std::string_view result, Result<>);

    runtime::Runtime& runtime_;
    RunningTurns const& running_;
    Log& diagnostics_;
};

} // namespace zelvik::sessions
