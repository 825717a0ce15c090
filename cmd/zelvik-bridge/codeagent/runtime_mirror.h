// Keeps a run's session in the AI runtime's ledger up to date with the run's live generation.
#pragma once

#include "base/log.h"
#include "generation/registry.h"
#include "runs/run.h"
#include "runtime/ledger.h"

namespace zelvik::codeagent {

// The first text that is not blank, trimmed; empty if all are blank.
std::string firstCodeRuntimeValue(std::initializer_list<std::string_view> texts);

// "completed", "failed", "stopped", "canceled" or "cancelled", in any letter case.
bool isTerminalRuntimeStatus(std::string_view status);

// An event with a new id and the current time. The ledger fills in the rest.
airuntimeprotocol::EventEnvelope newRuntimeEvent(std::string kind, airuntimeprotocol::EventData, Clock const&);

// The session and segment that a run is bound to; both are empty for a run without one.
struct RuntimeBinding {
    std::string sessionID;
    std::string segmentID;

    bool isBound() const;
};

// Thread-safe. What can't be stored is logged, and the run goes on.
class RuntimeMirror {
public:
    RuntimeMirror(runtime::localAIRuntimeStore& ledger, Log& diagnostics, Clock const& clock)
        : ledger_(ledger)
        , diagnostics_(diagnostics)
        , clock_(clock)
    {
    }

    // These do nothing for a run that is not bound.
    void appendCodeAgentRuntimeEvent(RuntimeBinding const&, std::string kind, airuntimeprotocol::EventData) const;

    // From now on the ledger gets everything that the generation records, and how it ends. The mirror must outlive the
    // generation's work.
    void bindCodeAgentRuntime(generation::activeGen&, RuntimeBinding const&) const;

    // The same for a new autonomous build, whose specification opens the session.
    void bindNewAutonomousBuildRuntime(generation::activeGen&, runs::RunRecord const&) const;

private:
    struct Mirrored;
    void append(RuntimeBinding const&, airuntimeprotocol::EventEnvelope) const;
    void onFrame(Mirrored&, std::string const& frame) const;
    void onFinish(Mirrored&, std::string const& content, Result<> const& outcome) const;

    runtime::localAIRuntimeStore& ledger_;
    Log& diagnostics_;
    Clock const& clock_;
};

} // namespace zelvik::codeagent
