// What a request must fulfil before a run or an autonomous build starts. Every error has Cause::HttpStatus and the
// status of the response as its code.
#pragma once

#include "launch/tool_launcher.h"

namespace zelvik::codeagent {

std::unexpected<Error> refuse(std::string message, int status = 400);
Result<> orRefuse(Result<> const&); // with status 400

Result<> checkCLI(std::string_view cli);

// The OpenCode engine has no model of its own, unless it uses the user's subscription.
Result<> checkEngineModel(std::string_view cli, std::string_view engineProvider, std::string_view model);

// Whether the tool is installed.
Result<> checkTool(Context const&, launch::ToolLauncher&, std::string_view cli);

Result<> checkBranchName(std::string_view branch);

} // namespace zelvik::codeagent
