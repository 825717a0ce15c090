// Runs a code-agent run as one turn of its coding tool's AI runtime provider, in place of the tool's command line.
#pragma once

#include "codeagent/runtime_mirror.h"
#include "core/config_file.h"
#include "launch/tool_launcher.h"
#include "permission/broker.h"
#include "runtime/runtime.h"

namespace zelvik::codeagent {

// What the turns of all runs share.
struct RuntimeTurnServices {
    ConfigStore const& config;
    runtime::Runtime& runtime;
    RuntimeMirror const& mirror;
    permission::permissionBroker& permissions;
    launch::ToolLauncher& launcher;
    Log& diagnostics;
};

class RuntimeTurns {
public:
    explicit RuntimeTurns(RuntimeTurnServices services)
        : services_(services)
    {
    }

    // Whether the run is bound to a runtime session and its tool has a provider for that.
    static bool adapterTurnOwnsRun(runs::RunRecord const&);

    // Runs the turn to its end and records its events into the generation. The tool's requests for permission and its
    // questions go to the broker. Returns nothing, and does nothing, if the run is not the adapter's.
    std::optional<Result<>> runCodeAgentAdapterTurn(Context const&, runs::codeAgentRun&, std::string const& folder,
        std::string const& input, std::shared_ptr<generation::activeGen> const&) const;

    // Answers the adapter if the event is a request; does nothing otherwise. Waits for the user where the rules ask.
    Result<> resolveCodeAgentRuntimeInteraction(Context const&, airuntimeprotocol::Adapter&, runs::codeAgentRun&,
        std::string const& folder, std::shared_ptr<generation::activeGen> const&,
        airuntimeprotocol::EventEnvelope const&) const;

private:
    struct Turn;
    Result<airuntimeprotocol::SessionHandle> start(Turn&) const;
    Result<> follow(Turn&, airuntimeprotocol::EventStream&) const;

    RuntimeTurnServices const services_;
};

} // namespace zelvik::codeagent
