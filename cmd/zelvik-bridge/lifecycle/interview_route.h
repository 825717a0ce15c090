// The route of the planning interview before an autonomous build. The page sends the whole conversation each time;
// nothing is kept here.
#pragma once

#include "api/route_table.h"
#include "codeagent/runtime_mirror.h"
#include "lifecycle/interview.h"
#include "lifecycle/interview_request.h"
#include "llmserver/local_models.h"

#include <atomic>

namespace zelvik::lifecycle {

inline constexpr std::string_view scratchFolderPrefix = "interview-noworkspace-";

class InterviewRoute {
public:
    // `sealKey` is null if the device has none.
    InterviewRoute(ConfigStore const&, llmserver::LocalModels const&, completions::Completions&, runtime::Runtime&,
        Keypair const* sealKey, Log&, Log& diagnostics);

    void registerRoutes(api::RouteTable&);

private:
    void handleCodeAgentInterview(http::Request&, http::Reply&);

    // The planner that answers. Fails if the request's credentials can't be opened.
    Result<std::string> choosePlanner(codeAgentInterviewRequest const&) const;

    void interview(Context const&, codeAgentInterviewRequest const&, std::string const& draft, PlanningContext const&,
        http::Reply&) const;

    // Asks the planner, and once more for the plan if it only wants to hear the task again.
    InterviewTurnResult ask(Context const&, PlanningContext const&, std::vector<lifecycleprompt::InterviewTurn> const&,
        detectedCommands const&) const;

    ConfigStore const& config_;
    llmserver::LocalModels const& models_;
    completions::Completions& completions_;
    codeagent::RuntimeMirror const mirror_;
    Keypair const* const sealKey_;
    Log& log_;
    std::atomic<std::uint64_t> interviewDraftCounter_ = 0;
};

} // namespace zelvik::lifecycle
