/*
 * Serves the pages that set up and check the sandbox: status, preflight, image download, test run
 * and clone of a project. registerRoutes binds the handlers to this object, and they work with the
 * shared engine and a fresh snapshot of the settings. Pulling and testing first make sure that an
 * engine is there, then report through writeOutcome. Cloning gets a repository token from the
 * cloud before it touches the local folder.
 */
#include "sandbox/sandbox_routes.h"

#include "agentcli/command_lines.h"
#include "base/text.h"
#include "launch/open_router.h"
#include "launch/sign_in.h"
#include "runs/sandbox_limit.h"
#include "sandbox/repo_token.h"

namespace zelvik::sandbox {

namespace {

struct PreflightRequest {
    std::string Cli;
    std::string EngineProvider;

    static constexpr auto fields = json::fields(
        json::field("Cli", &PreflightRequest::Cli), json::field("EngineProvider", &PreflightRequest::EngineProvider));
};

struct CloneProjectRequest {
    std::uint64_t ProjectID = 0;
    std::uint64_t ConnectorID = 0;
    std::string Branch;

    static constexpr auto fields = json::fields(json::field("ProjectID", &CloneProjectRequest::ProjectID),
        json::field("ConnectorID", &CloneProjectRequest::ConnectorID),
        json::field("Branch", &CloneProjectRequest::Branch));
};

// Lets the handler run for POST alone; for another method, requireMethod returns false and the
// handler is skipped.
http::Handler onlyPost(http::Handler handler)
{
    return [handler = std::move(handler)](http::Request& request, http::Reply& reply) {
        if (http::requireMethod(request, reply, "POST"))
            handler(request, reply);
    };
}

// Reports the outcome with status 200, so that the page shows it in place. The text of a success is in `member`.
void writeOutcome(http::Reply& reply, Result<std::string> const& outcome, std::string const& member)
{
    json::Object body { { "ok", outcome.has_value() } };
    // A pulled image gives ok true and its tag under image; a failure gives ok false and its text
    // under error, whatever member says.
    body[outcome ? member : "error"] = outcome ? *outcome : outcome.error().text();
    http::writeJSON(reply, 200, json::Value(std::move(body)));
}

Result<> findEngine(Context const& context, containers::Client& client)
{
    // Asks the engine itself and not sandboxDetectCached, whose answer may be some seconds old, so
    // an engine that was just started counts.
    auto const info = client.Detect(context);
    return info.Available ? Result<>() : fail("docker is not available: {}", info.Error);
}

} // namespace

// The folder for clones is fixed here from the settings of this moment; a later change of
// local_data_dir doesn't move it.
SandboxRoutes::SandboxRoutes(ModelServices models, Engine& engine, runs::Runs& runs)
    : models_(models)
    , engine_(engine)
    , runs_(runs)
    , clones_(Path(models.config.snapshot().local_data_dir) / "sandbox-repos")
{
}

void SandboxRoutes::registerRoutes(api::RouteTable& routes)
{
    // Gives each sandbox route the same guard and profile, so a new route should be added through
    // it too.
    auto const add = [&](std::string const& name, http::Handler handler) {
        routes.add(
            { "/code-agent/sandbox/" + name, api::Guard::localClient(), api::Profile::Desktop, std::move(handler) });
    };
    // Not wrapped in onlyPost, because this handler asks for GET itself. The handlers are bound to
    // this object, which must therefore outlive their use.
    add("status", std::bind_front(&SandboxRoutes::handleSandboxStatus, this));
    add("preflight", onlyPost(std::bind_front(&SandboxRoutes::handleSandboxPreflight, this)));
    add("pull-image", onlyPost(std::bind_front(&SandboxRoutes::handleSandboxPullImage, this)));
    add("test-run", onlyPost(std::bind_front(&SandboxRoutes::handleSandboxTestRun, this)));
    add("clone-project", onlyPost(std::bind_front(&SandboxRoutes::handleSandboxCloneProject, this)));
}

void SandboxRoutes::handleSandboxStatus(http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "GET"))
        return;
    auto const info = engine_.sandboxDetectCached(request.context);
    // Without an engine nobody can be asked about the image, so it is reported as not present.
    bool const hasImage = info.Available && engine_.client.HasImage(request.context);
    http::writeJSON(reply, 200,
        json::Value(json::Object {
            { "docker", json::Raw { json::encode(info) } },
            { "image", json::Object { { "tag", engine_.client.Image() }, { "present", hasImage } } },
            { "maxConcurrent", runs::sandboxLimit(models_.config.snapshot()) },
            { "activeRuns", runs::activeSandboxRuns(runs_.codeAgents()) },
            { "os", "windows" }, // the pages of the service expect this name
        }));
}

void SandboxRoutes::handleSandboxPreflight(http::Request& request, http::Reply& reply)
{
    // An unreadable body counts as an empty request: the preflight still runs, but no branch of
    // credentialCheck applies to it unless normalizeCLI turns the empty name into a tool.
    auto const wanted = http::readJSON<PreflightRequest>(request).value_or(PreflightRequest {});
    http::writeJSON(reply, 200,
        containers::Preflight(request.context, engine_.client,
            { .DataDir = models_.config.snapshot().local_data_dir,
                .CredCheck = credentialCheck(agentcli::normalizeCLI(wanted.Cli), wanted.EngineProvider) }));
}

containers::Check SandboxRoutes::credentialCheck(std::string const& cli, std::string const& engineProvider) const
{
    containers::Check check { .ID = "cred", .Label = "Model credential" };
    auto const failed = [&](std::string detail, std::string fixIt) {
        check.Status = "fail";
        check.Detail = std::move(detail);
        check.FixIt = std::move(fixIt);
    };
    // The first branch that matches decides, so the order matters: a missing Claude sign-in is
    // reported as missing, not as expired, and opencode with a provider other than local gets a
    // note without a search for local models. If no branch fails, Status keeps its default.
    if (cli == "claude" && launch::readClaudeOAuthToken(models_.environment).empty())
        failed("no Claude Code sign-in found on this machine",
            "Sign in to the Claude CLI once (claude login), or pick an OpenRouter or local model backend.");
    else if (cli == "claude" && launch::hasClaudeSignInExpired(models_.environment))
        failed(std::string(expiredClaudeSignIn), std::string(renewClaudeSignIn));
    else if (cli == "codex" && launch::readCodexAPIKey(models_.environment).empty())
        failed("no OpenAI credential found on this machine",
            "Sign in to the Codex CLI once, or pick an OpenRouter or local model backend.");
    else if (cli == "opencode" && launch::normalizeEngineProvider(engineProvider) != "local")
        check.Detail = "the OpenRouter key is delivered sealed at run time";
    else if (cli == "opencode" && !models_.localModels.pickLocalModel())
        failed("no local model installed", "Install a local model under Setup, AI Configuration, Local Models.");
    return check;
}

void SandboxRoutes::handleSandboxPullImage(http::Request& request, http::Reply& reply)
{
    // TRY leaves this lambda and not the handler, so a missing engine and a failed download both
    // reach writeOutcome.
    auto const pull = [&]() -> Result<std::string> {
        TRY(findEngine(request.context, engine_.client));
        TRY(engine_.client.EnsureImage(request.context, nullptr));
        return engine_.client.Image();
    };
    writeOutcome(reply, pull(), "image");
}

void SandboxRoutes::handleSandboxTestRun(http::Request& request, http::Reply& reply)
{
    auto const test = [&]() -> Result<std::string> {
        TRY(findEngine(request.context, engine_.client));
        return engine_.client.TestRun(request.context);
    };
    writeOutcome(reply, test(), "output");
}

void SandboxRoutes::handleSandboxCloneProject(http::Request& request, http::Reply& reply)
{
    auto const wanted = http::readJSON<CloneProjectRequest>(request);
    if (!wanted)
        return http::writeError(reply, 400, "bad JSON: " + wanted.error().text());
    // One id is enough. 0 stands for an id that was not given, as in the defaults of
    // CloneProjectRequest.
    if (wanted->ProjectID == 0 && wanted->ConnectorID == 0)
        return http::writeError(reply, 400, "ProjectID or ConnectorID is required");
    // Fetched anew for each request, since the token is valid for a short time and must not be
    // stored.
    auto const access
        = fetchRepoToken(request.context, models_.config.snapshot(), wanted->ProjectID, wanted->ConnectorID);
    if (!access)
        return http::writeError(reply, 502, access.error().text());
    auto const folder = clones_.CloneOrUpdate(
        request.context, access->RepoURL, std::string(text::trim(wanted->Branch)), access->Token);
    // A failed clone still gets status 200, with an empty path and the error's text, unlike bad
    // input (400) or a failed token request (502).
    json::Object body { { "path", folder ? folder->native() : "" } };
    body[folder ? "repoURL" : "error"] = folder ? access->RepoURL : folder.error().text();
    http::writeJSON(reply, 200, json::Value(std::move(body)));
}

} // namespace zelvik::sandbox
