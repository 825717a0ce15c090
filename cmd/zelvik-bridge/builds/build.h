// One build under way: what its task and its steps share.
#pragma once

#include "builds/autonomous_loop.h"
#include "codeagent/run_start.h"
#include "completions/completions.h"
#include "sandbox/engine.h"

namespace zelvik::builds {

// Runs one turn of the run's coding tool in its container. The container ends with the last copy of the function.
using SandboxTool = std::function<Result<>(Context const&, std::string const& task, EmitText const& onLine)>;

// Starts the container of a run that has its worktree.
using StartSandbox = std::function<Result<SandboxTool>(Context const&, runs::codeAgentRun const&, EmitText const&)>;
StartSandbox startContainersOf(sandbox::Engine&);

struct BuildServices {
    codeagent::RunStartServices const& runs;
    completions::Completions& completions;
    StartSandbox startSandbox;
    Clock& clock = systemClock();
};

struct Build {
    BuildServices const& services;
    runs::codeAgentRun& run;
    std::shared_ptr<generation::activeGen> const& generation;
    runs::codeAgentBuildRequest request;
    std::string base;    // the branch that the changes are compared with
    SandboxTool sandbox; // null if the coding tool runs on this computer

    // These tell whoever watches the build. Thread-safe.
    void emitText(std::string_view) const;
    void emitFrame(json::Object) const;
};

} // namespace zelvik::builds
