#include "codeagent/run_checks.h"

#include "base/text.h"
#include "git/workspace.h"
#include "launch/managed_tool.h"
#include "launch/open_router.h"

namespace zelvik::codeagent {

std::unexpected<Error> refuse(std::string message, int status)
{
    return fail(Error(std::move(message), Cause::HttpStatus, status));
}

Result<> orRefuse(Result<> const& result)
{
    return result ? result : refuse(result.error().text());
}

Result<> checkCLI(std::string_view cli)
{
    if (text::isOneOf(cli, { "claude", "codex", "cursor", "opencode" }))
        return {};
    return refuse(fmt::format("unsupported cli: {} (expected claude, codex, cursor, or opencode)", cli));
}

Result<> checkEngineModel(std::string_view cli, std::string_view engineProvider, std::string_view model)
{
    bool const needsModel = cli == "opencode" && launch::normalizeEngineProvider(engineProvider) != "subscription";
    if (needsModel && text::isBlank(model))
        return refuse("select a model for the opencode engine");
    return {};
}

Result<> checkTool(Context const& context, launch::ToolLauncher& launcher, std::string_view cli)
{
    if (cli == "opencode") {
        if (!launch::resolveOpencodeBinary(launcher.environment()))
            return refuse("opencode is not installed (update the desktop app to get the bundled engine)");
        return {};
    }
    if (!launcher.resolveCLILaunch(context, cli).found)
        return refuse(launch::cliNotFoundMessage(cli));
    return {};
}

Result<> checkBranchName(std::string_view branch)
{
    if (git::isUnsafeName(branch))
        return refuse(fmt::format("a branch name must not begin with \"-\" or \"+\": {}", branch));
    return {};
}

} // namespace zelvik::codeagent
