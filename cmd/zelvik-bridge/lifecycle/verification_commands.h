// The commands that build and test a project.
#pragma once

#include "runs/run.h"

namespace zelvik::lifecycle {

struct detectedCommands {
    std::string TestCmd;
    std::string BuildCmd;
};

// Guesses the commands from the files at the top of the folder. Either may be empty.
detectedCommands detectBuildTestCommands(Path const& folder);

// Fixes the commands of a build, in the request and in the run's record. The request's own commands win.
void pinVerificationCommands(runs::codeAgentRun&, runs::codeAgentBuildRequest&, detectedCommands const&);

} // namespace zelvik::lifecycle
