// The models that the installed Codex offers.
#pragma once

#include "launch/tool_launcher.h"
#include "lib/airuntimeprotocol/provider_instance.h"

namespace zelvik::agentcli {

struct AssistantModelCapability {
    std::string ID;
    std::string Label;
    std::string CLI;
    std::vector<std::string> ReasoningEfforts;
    std::vector<std::string> SpeedTiers;
    bool Vision = false; // takes images
    std::string DefaultReasoningEffort;
    std::vector<airuntimeprotocol::ModelControlDescriptor> Controls;

    static constexpr auto fields = json::fields(json::field("ID", &AssistantModelCapability::ID),
        json::field("Label", &AssistantModelCapability::Label), json::field("CLI", &AssistantModelCapability::CLI),
        json::optional("ReasoningEfforts", &AssistantModelCapability::ReasoningEfforts),
        json::optional("SpeedTiers", &AssistantModelCapability::SpeedTiers),
        json::field("Vision", &AssistantModelCapability::Vision),
        json::optional("DefaultReasoningEffort", &AssistantModelCapability::DefaultReasoningEffort),
        json::optional("Controls", &AssistantModelCapability::Controls));
};

// Reads what `codex debug models` prints. Skips models that Codex hides and those with unexpected names.
std::vector<AssistantModelCapability> parseCodexModels(std::string_view output);

// Asks Codex at most every five minutes, or every 30 seconds while it has named none. Thread-safe.
class CodexModels {
public:
    CodexModels(launch::ToolLauncher& launcher, Clock const& clock)
        : launcher_(launcher)
        , clock_(clock)
    {
    }

    // Takes up to 8 s when Codex has to be asked. Set the flag if Codex is known to be installed and signed in.
    std::vector<AssistantModelCapability> availableCodexModelsWithReadiness(Context const&, bool readinessConfirmed);

    void forget(); // after a change of account

private:
    launch::ToolLauncher& launcher_;
    Clock const& clock_;

    std::mutex codexModelsMu_; // held while Codex runs, so that it is asked once; guards the fields below
    std::vector<AssistantModelCapability> codexModels_;
    std::optional<SteadyTime> codexModelsAt_;
};

} // namespace zelvik::agentcli
