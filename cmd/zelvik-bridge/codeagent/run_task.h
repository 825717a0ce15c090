// Carries out one code-agent run on this computer, from preparing its folder to its final state.
#pragma once

#include "codeagent/runtime_turn.h"
#include "codeagent/tool_run.h"
#include "generation/answer_store.h"
#include "runs/runs.h"

namespace zelvik::codeagent {

// Runs a task on the OpenCode engine.
using OpenCodeEngine = std::function<Result<>(
    Context const&, runs::codeAgentRun&, std::string const& task, ToolRuns::OnLine const& onLine)>;

struct RunTaskServices {
    runs::Runs& runs;
    generation::AnswerStore& answers;
    RuntimeTurns const& runtimeTurns;
    ToolRuns const& tools;
    OpenCodeEngine openCode;
    Context untilShutdown; // limits the saving of answers
    Clock const& clock;
};

// Installs the dependencies that the run's branch needs. Calls `onInstall` with the command if there is something to
// install.
Result<> installDependencies(Context const&, runs::RunRecord const&, std::string const& base,
    std::function<void(std::string const& command)> const& onInstall);

// Returns when the run is in its final state and its generation has finished. The context is the run's own: cancelling
// it stops the run, and its deadline is the run's time limit. Whatever the tool had done by then is committed.
void runCodeAgent(Context const&, RunTaskServices const&, std::shared_ptr<runs::codeAgentRun> const&,
    std::shared_ptr<generation::activeGen> const&);

} // namespace zelvik::codeagent
