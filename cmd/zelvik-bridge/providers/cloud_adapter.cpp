#include "providers/cloud_adapter.h"

#include "base/text.h"
#include "cloud/cloud_client.h"
#include "llmserver/chat_client.h"
#include "providers/lifecycle_cloud.h"

namespace zelvik::providers {

using namespace airuntimeprotocol;
namespace direct = airuntime::direct;

namespace {

constexpr Duration completionTimeout = std::chrono::seconds(120);

struct CloudCompletion {
    std::string Content;

    static constexpr auto fields = json::fields(json::field("Content", &CloudCompletion::Content));
};

AdapterHealth cloudHealth(Config const& config, Time now)
{
    if (cloudAuthReady(config))
        return { .State = "ready", .CheckedAt = now };
    return {
        .State = "authentication-required", .Message = "Sign in to use the hosted completion runtime", .CheckedAt = now
    };
}

} // namespace

Result<std::shared_ptr<Adapter>> newCloudCompletionAdapter(
    ConfigStore const& config, std::string runnerID, Tasks& tasks, Clock& clock)
{
    if (text::isBlank(runnerID))
        return fail("cloud completion runtime is not configured");
    auto const health = [&config, &clock] { return cloudHealth(config.snapshot(), clock.now()); };
    auto const stream = [&config, &clock](Context const& context, ExecutionRequest const& request,
                            direct::TokenCallback const&) -> Result<direct::StreamResult> {
        if (request.LifecycleExecution)
            return lifecycleCloudComplete(context, *request.LifecycleExecution, request, clock);
        auto answer = TRY(cloudComplete(context, config.snapshot(), request.Instructions, request.Input));
        return direct::StreamResult { .Text = std::move(answer) };
    };
    ProviderInstance const instance {
        .SchemaVersion = SchemaVersion,
        .ID = "cloud-desktop",
        .Provider = "cloud",
        .AdapterID = "cloud",
        .Transport = "cloud-direct",
        .Label = "Hosted model",
        .RunnerID = std::move(runnerID),
        .Location = "cloud",
        .Capabilities = { .TextOutput = true, .Interrupt = true },
        .Health = health(),
    };
    return direct::New({ .Instance = instance, .Stream = stream, .CurrentHealth = health }, tasks, clock);
}

bool cloudAuthReady(Config const& config)
{
    return !text::isBlank(config.api_base) && !text::isBlank(config.access_token);
}

Result<std::string> cloudComplete(
    Context const& context, Config const& config, std::string_view system, std::string_view user)
{
    if (!cloudAuthReady(config))
        return fail("not signed in - the cloud planning model needs an authenticated session");
    auto request = cloud::CloudAccount(config).request("POST", "/chat/complete");
    request.headers.set("Content-Type", "application/json");
    request.body = json::encode(json::Object { { "Feature", "general" }, { "System", system }, { "User", user } });
    request.timeout = completionTimeout;

    auto response = TRY(http::send(context, request));
    if (response.status == 401)
        return fail(Error("session expired - sign in again in the web app", Cause::HttpStatus, response.status));
    if (response.status != 200) {
        response.body = cloud::refusalText(request, std::move(response.body));
        auto const message
            = fmt::format("cloud completion HTTP {}: {}", response.status, llmserver::readErrBody(response));
        return fail(Error(message, Cause::HttpStatus, response.status));
    }
    auto completion = json::decode<CloudCompletion>(response.body);
    if (!completion)
        return fail("malformed cloud completion response");
    return std::move(completion->Content);
}

} // namespace zelvik::providers
