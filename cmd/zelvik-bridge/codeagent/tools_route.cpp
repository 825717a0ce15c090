#include "codeagent/tools_route.h"

#include "launch/sign_in.h"
#include "launch/wsl.h"

namespace zelvik::codeagent {

void ToolsRoute::registerRoutes(api::RouteTable& routes)
{
    routes.add({ "/code-agent/clis", api::Guard::localClient(), api::Profile::All,
        std::bind_front(&ToolsRoute::handleCodeAgentClis, this) });
}

void ToolsRoute::handleCodeAgentClis(http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "GET"))
        return;
    auto const& context = request.context;
    json::Object result;
    json::Object signedIn;
    json::Object diagnoses;
    for (std::string const cli : { "claude", "codex" }) {
        auto const [found, text] = launcher_.cliDiag(context, cli);
        result[cli] = found;
        signedIn[cli] = found
            && launch::cliSignedIn(context, launcher_, launch::resolveManagedCLIExecutable(context, launcher_, cli));
        diagnoses[cli] = text;
    }
    result["signedIn"] = std::move(signedIn);
    result["diag"] = std::move(diagnoses);

    auto const sandbox = sandbox_ ? sandbox_(context) : SandboxState();
    json::Object docker { { "available", sandbox.available }, { "engine", sandbox.engine },
        { "version", sandbox.version } };
    if (!sandbox.error.empty())
        docker["error"] = sandbox.error;
    result["docker"] = std::move(docker);
    result["sandboxReady"] = sandbox.available && sandbox.hasImage;

    result["wslAvailable"]
        = launch::wslProbe(context, launcher_.environment(), launcher_.log(), "list", { "--list", "--quiet" }).ok;
    result["os"] = "windows"; // the pages of the service expect this name
    auto const models = codexModels_.availableCodexModelsWithReadiness(context, false);
    result["models"] = json::Object { { "codex", json::Raw { json::encode(models) } } };
    http::writeJSON(reply, 200, json::Value(std::move(result)));
}

} // namespace zelvik::codeagent
