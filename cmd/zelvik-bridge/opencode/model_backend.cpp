#include "opencode/model_backend.h"

#include "base/text.h"
#include "base/time_text.h"
#include "net/http_client.h"
#include "opencode/engine_backend.h"

namespace zelvik::opencode {

using namespace std::chrono_literals;

namespace {

// Both parts are empty without a slash. The model's id may contain further ones.
std::pair<std::string, std::string> splitOpenCodeModel(std::string_view model)
{
    auto const slash = model.find('/');
    if (slash == model.npos)
        return {};
    return { std::string(model.substr(0, slash)), std::string(model.substr(slash + 1)) };
}

// The run's own effort goes first, also when it switches reasoning off.
std::string resolveReasoningEffort(std::string_view perBuild, std::string_view byDefault)
{
    auto effort = normalizeReasoningEffort(perBuild);
    if (effort.empty())
        effort = normalizeReasoningEffort(byDefault);
    return text::isOneOf(effort, { "off", "none" }) ? "" : effort;
}

} // namespace

std::string opencodeBackend::withoutKey(std::string text) const
{
    for (auto const& entry : serveEnv) {
        if (auto const key = entry.substr(entry.find('=') + 1); !key.empty())
            text = text::replaceAll(std::move(text), key, "[redacted]");
    }
    return text;
}

Result<opencodeBackend> resolveOpencodeBackend(Context const& context, runs::codeAgentRun const& run,
    ConfigStore const& config, llmserver::LocalModels& models, std::string_view defaultReasoningEffort)
{
    auto const parameters = run.parameters();
    auto const delivered = run.credentials.current().openRouter;
    std::string const model(text::trim(run.record().Model));
    opencodeBackend backend {
        .providerID = parameters.engineProvider,
        .modelID = model,
        .reasoningEffort = resolveReasoningEffort(parameters.reasoningEffort, defaultReasoningEffort),
    };
    if (backend.providerID == "subscription") {
        std::tie(backend.providerID, backend.modelID) = splitOpenCodeModel(model);
        backend.modelSlug = model;
        backend.configured = true;
        return backend;
    }
    if (backend.providerID == "local") {
        backend.baseURL = delivered.BaseURL;
        if (text::isBlank(backend.baseURL)) {
            auto const endpoint = TRY(ensureLocalLlamaBaseURL(context, config, models, model));
            backend.baseURL = endpoint.BaseURL;
            backend.localServer = endpoint.hold;
        }
    } else if (backend.providerID == "opencode-go") {
        if (!delivered.active())
            return fail("no personal OpenCode Go credential was delivered for the opencode engine");
        backend.baseURL = delivered.BaseURL;
        backend.serveEnv = { "OPENCODE_GO_API_KEY=" + delivered.APIKey };
    } else {
        if (text::isBlank(delivered.APIKey))
            return fail("no OpenRouter key was delivered for the opencode engine");
        backend.providerID = "openrouter";
        backend.serveEnv = { "OPENROUTER_API_KEY=" + delivered.APIKey };
    }
    backend.modelSlug = fmt::format("{}/{}", backend.providerID, model);
    return backend;
}

Result<llmserver::Endpoint> ensureLocalLlamaBaseURL(
    Context const& context, ConfigStore const& config, llmserver::LocalModels& models, std::string_view modelID)
{
    std::string id(text::trim(modelID));
    if (id.empty())
        id = TRY(models.pickLocalModel());
    auto const model = TRY(models.findInstalledModel(id));
    if (!models.manager())
        return fail("the local model manager is unavailable");
    if (config.snapshot().local_models_disabled)
        return fail("local models are disabled on this device");
    auto endpoint = TRY(within("start local model", models.ensureRunning(context, model, llmserver::serverMode::Chat)));
    endpoint.BaseURL = fmt::format("{}/v1", text::trimRight(endpoint.BaseURL, "/"));
    return endpoint;
}

void probeOpenRouter(Context const& context, std::string const& url, std::string_view apiKey, Log& log)
{
    http::ClientRequest request { .url = url, .timeout = 10s, .bodyLimit = 0, .truncateAtLimit = true };
    request.headers.set("Authorization", fmt::format("Bearer {}", apiKey));
    auto const start = SteadyClock::now();
    auto const response = http::send(context, request);
    auto const latency = formatDuration(SteadyClock::now() - start);
    if (response)
        log("opencode: openrouter probe status={} latency={}", response->status, latency);
    else
        log("opencode: openrouter probe failed after {}: {}", latency, response.error().text());
}

} // namespace zelvik::opencode
