/*
 * Prepares what a container needs to reach its model, and builds the tool's command line.
 * sandboxModelEnv picks a branch by the run's CLI. The Claude, Codex and OpenRouter branches take
 * the gateway's port and handler first, then issue a grant and put it into the variable where the
 * tool looks for its key. A local model needs no grant: its handler forwards straight to the
 * model's server, and isUsedUp stays null. sandboxInvocation takes the resulting toolOptions, and
 * the model's name as part of the task.
 */
#include "sandbox/model_access.h"

#include "api/gate.h"
#include "base/number.h"
#include "base/text.h"
#include "containers/engine.h"
#include "gateway/forwarding.h"
#include "launch/sign_in.h"
#include "opencode/project_permissions.h"
#include "opencode/settings.h"

namespace zelvik::sandbox {

namespace {

// Inside the container, where the host's name leads to the server of ModelAccess.
std::string containerURL(int port, std::string_view path)
{
    return fmt::format("http://{}:{}{}", containers::hostGatewayName, port, path);
}

// The gateway's route and no other.
http::Handler gatewayServer(gateway::modelCredentialGateway& gateway)
{
    auto const routes = std::make_shared<api::RouteTable>();
    gateway.registerRoutes(*routes);
    return api::corsWrap([routes](http::Request& request, http::Reply& reply) { routes->serve(request, reply); });
}

// Builds the ModelAccess of one run. It keeps references to the context, run and services, so it
// must not outlive them; the record is a copy, made once at the start.
class Preparation {
public:
    Preparation(Context const& context, runs::codeAgentRun const& run, ModelServices const& services)
        : context_(context)
        , services_(services)
        , run_(run)
        , record_(run.record())
    {
    }

    Result<ModelAccess> claude()
    {
        auto const token = launch::readClaudeOAuthToken(services_.environment);
        if (token.empty())
            return fail("no Claude Code credential found on this machine - sign in to the Claude CLI first, or pick an "
                        "OpenRouter or local model backend");
        // Asked after the check for an empty token, so that a missing sign-in isn't reported as an
        // expired one.
        if (launch::hasClaudeSignInExpired(services_.environment))
            return fail("{} - {}", expiredClaudeSignIn, renewClaudeSignIn);
        // The gateway can read the token again through this function, so a sign-in that Claude
        // Code renews during the run stays usable. The function holds its own copy of the
        // environment, as it lives longer than this object.
        return subscription("anthropic", token, "CLAUDE_CODE_OAUTH_TOKEN", "ANTHROPIC_BASE_URL", "/anthropic",
            [environment = services_.environment] { return launch::readClaudeOAuthToken(environment); });
    }

    Result<ModelAccess> codex()
    {
        auto const key = launch::readCodexAPIKey(services_.environment);
        if (key.empty())
            return fail("no OpenAI credential found on this machine - sign in to the Codex CLI first, or pick an "
                        "OpenRouter or local model backend");
        auto access = TRY(subscription("openai", key, "OPENAI_API_KEY", "OPENAI_BASE_URL", "/openai/v1"));
        // Newer versions of Codex ignore both variables unless a provider names them.
        access.toolOptions = { "-c", "model_provider=gateway", "-c", R"(model_providers.gateway.name="Zelvik")", "-c",
            fmt::format(R"(model_providers.gateway.base_url="{}")", gatewayURL(access, "/openai/v1")), "-c",
            R"(model_providers.gateway.env_key="OPENAI_API_KEY")", "-c",
            R"(model_providers.gateway.wire_api="responses")" };
        return access;
    }

    Result<ModelAccess> openCode()
    {
        auto const provider = run_.parameters().engineProvider;
        return provider == "local" ? localModel() : openRouter(provider);
    }

private:
    Result<ModelAccess> throughGateway()
    {
        // The container's address uses the bridge's port as configured at this moment; 0 or less
        // fails the run before a grant is issued.
        auto const port = services_.config.snapshot().bridge_port;
        if (port <= 0)
            return fail("model credential gateway is unavailable");
        return ModelAccess { .port = int(port), .server = gatewayServer(services_.gateway) };
    }

    std::string gatewayURL(ModelAccess const& access, std::string_view path)
    {
        return containerURL(access.port, fmt::format("/internal/model-gateway{}", path));
    }

    Result<std::string> grant(ModelAccess& access, std::string_view provider, std::string_view credential,
        std::function<std::string()> readAgain = {})
    {
        // The gateway gets the credential and gives back a token for this run and provider,
        // limited by modelAccessLifetime and maxModelRequests. If that fails, no ModelAccess is
        // returned, so a container can't start with a half-filled environment.
        auto const token = TRY(services_.gateway.issue(
            record_.ID, provider, credential, modelAccessLifetime, maxModelRequests, std::move(readAgain)));
        // Holds a reference to the gateway and a copy of the token, so the gateway must outlive
        // each copy of this ModelAccess.
        access.isUsedUp = [&gateway = services_.gateway, token] { return gateway.hasEnded(token); };
        return token;
    }

    Result<ModelAccess> subscription(std::string_view provider, std::string_view credential,
        std::string_view tokenVariable, std::string_view addressVariable, std::string_view path,
        std::function<std::string()> readAgain = {})
    {
        auto access = TRY(throughGateway());
        access.Env
            = { fmt::format("{}={}", tokenVariable, TRY(grant(access, provider, credential, std::move(readAgain)))),
                  fmt::format("{}={}", addressVariable, gatewayURL(access, path)) };
        access.modelSlug = text::trim(record_.CLIModel);
        return access;
    }

    Result<ModelAccess> openRouter(std::string_view provider)
    {
        auto const key = run_.credentials.current().openRouter.APIKey;
        if (provider != "openrouter" || text::isBlank(key)) // a key of another provider would be sent to this one
            return fail("no OpenRouter key was delivered for the sandbox run - add an OpenRouter key in AI settings");
        auto access = TRY(throughGateway());
        auto effort = run_.parameters().reasoningEffort;
        if (text::isOneOf(effort, { "off", "none" }))
            effort.clear();
        configureOpencode(access,
            { .providerID = "openrouter",
                .modelID = record_.Model,
                .baseURL = gatewayURL(access, "/openrouter/api/v1"),
                .reasoningEffort = effort });
        access.Env.push_back("OPENROUTER_API_KEY=" + TRY(grant(access, "openrouter", key)));
        return access;
    }

    Result<ModelAccess> localModel()
    {
        auto const endpoint
            = TRY(opencode::ensureLocalLlamaBaseURL(context_, services_.config, services_.localModels, record_.Model));
        // Splits the base URL into origin and path. With localhost:8080/v1 after the scheme, the
        // search starts at index 7 and finds the slash at 21; the origin then ends in :8080, the
        // port is 8080, and /v1 is left for the container's URL. A URL without a path is all
        // origin.
        auto const pathStart = endpoint.BaseURL.find('/', std::string_view("http://").size());
        auto const origin = endpoint.BaseURL.substr(0, pathStart);
        ModelAccess access;
        access.port = text::toNumber<int>(origin.substr(origin.rfind(':') + 1)).value_or(0);
        // The handler holds the endpoint, and so the model's server, for as long as the container is served.
        access.server = [origin, endpoint](http::Request& request, http::Reply& reply) {
            // The container's base URL already has the endpoint's path, so the request's path is
            // joined to the origin alone; joining it to BaseURL would repeat /v1.
            gateway::forwardRequest(request, reply, origin + gateway::escapePath(request.path), {});
        };
        configureOpencode(access,
            { .providerID = "local",
                .modelID = record_.Model,
                .baseURL = containerURL(access.port, endpoint.BaseURL.substr(origin.size())) });
        return access;
    }

    void configureOpencode(ModelAccess& access, opencode::opencodeBackend backend) const
    {
        // The command line and the settings must name the same model, such as openrouter/small, so
        // both get one slug.
        access.modelSlug = backend.modelSlug = fmt::format("{}/{}", backend.providerID, backend.modelID);
        json::Object const allowed { { "*", "allow" }, { "bash", "allow" }, { "edit", "allow" },
            { "webfetch", "allow" } };
        // Everything starts out allowed, and withUsersDenials combines that with what the user
        // denies. The settings travel in a variable, so no file has to be written to the worktree.
        json::Object settings { { "permission", opencode::withUsersDenials(allowed, services_.environment) },
            { "share", "disabled" } };
        access.Env.push_back("OPENCODE_CONFIG_CONTENT="
            + json::encode(
                json::Value(opencode::withRunConfig(std::move(settings), opencode::opencodeRunConfig(backend)))));
    }

    Context const& context_;
    ModelServices const& services_;
    runs::codeAgentRun const& run_;
    runs::RunRecord const record_;
};

} // namespace

Result<ModelAccess> sandboxModelEnv(
    Context const& context, runs::codeAgentRun const& run, ModelServices const& services)
{
    auto const cli = run.record().Cli;
    Preparation preparation(context, run, services);
    if (cli == "claude")
        return preparation.claude();
    if (cli == "codex")
        return preparation.codex();
    if (cli == "opencode")
        return preparation.openCode();
    return fail("unsupported sandbox cli: {}", cli);
}

agentcli::Invocation sandboxInvocation(agentcli::ToolTask const& task, std::vector<std::string> const& toolOptions)
{
    auto const model = agentcli::cliModelFlag(task.cli, task.model);
    std::vector<std::string> words { task.cli };
    auto const add = [&](std::vector<std::string> const& more) { words.insert(words.end(), more.begin(), more.end()); };
    if (task.cli == "claude") {
        auto options = model;
        options.emplace_back("--dangerously-skip-permissions");
        // What the user's own settings deny; the container doesn't have them.
        if (json::Value const denied = json::Object { { "deny", task.rules.deny } }; !task.rules.deny.empty())
            options.insert(options.end(), { "--settings", json::encode(json::Object { { "permissions", denied } }) });
        add({ "-p" });
        return agentcli::withTask(words, task, options);
    }
    if (task.cli == "codex") {
        // The bypass flag stands before exec; the model, toolOptions and the Git option follow it,
        // and withCodexTask ends the line with -- and the text.
        add({ "--dangerously-bypass-approvals-and-sandbox", "exec" });
        add(model);
        add(toolOptions);
        add({ "--skip-git-repo-check" });
        return agentcli::withCodexTask(words, task);
    }
    // For the slug openrouter/small this gives opencode run -m openrouter/small, then the task. A
    // tool not named in this function would get just its name and the task, but sandboxModelEnv
    // refuses such a run.
    if (task.cli == "opencode")
        add({ "run", "-m", task.model });
    return agentcli::withTask(words, task);
}

} // namespace zelvik::sandbox
