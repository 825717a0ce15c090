#include "providers/local_llama_adapter.h"

#include "base/text.h"
#include "lib/airuntimeprotocol/failure_code.h"
#include "llmserver/chat_client.h"
#include "llmserver/local_models.h"
#include "services/airuntime/adapters/direct/direct_adapter.h"

namespace zelvik::providers {

using namespace airuntimeprotocol;
namespace direct = airuntime::direct;

namespace {

constexpr llmserver::StreamOptions streamOptions { .lineLimit = 2 << 20, .timeout = {} }; // ends with the turn

// Without models.
ProviderInstance describeInstance(std::string runnerID, Time now)
{
    return {
        .SchemaVersion = SchemaVersion,
        .ID = "local-desktop",
        .Provider = "local",
        .AdapterID = "llama",
        .Transport = "local-model",
        .Label = "On-device model",
        .RunnerID = std::move(runnerID),
        .Location = "desktop",
        .Capabilities = { .TextOutput = true, .StructuredOutput = true, .Interrupt = true },
        .Health = { .State = "ready", .Version = "llama.cpp", .CheckedAt = now },
    };
}

Result<llmserver::Installed> chooseModel(llmserver::LocalModels& models, std::string_view modelId)
{
    if (!text::isBlank(modelId))
        return models.findInstalledModel(text::trim(modelId));
    if (auto preferred = models.preferredInstalledModel())
        return *std::move(preferred);
    return fail(direct::NewSafeRuntimeError(FailureCode::noLocalModel, "no on-device model is installed"));
}

std::string completionBody(ExecutionRequest const& request, std::string const& modelId)
{
    auto const message = [](char const* role, std::string const& content) {
        return json::Object { { "role", role }, { "content", content } };
    };
    json::Value body = json::Object {
        { "messages", json::Array { message("system", request.Instructions), message("user", request.Input) } },
        { "model", modelId },
        { "stream", true },
    };
    if (!request.Response.JSONSchema.empty()) {
        body["response_format"]["type"] = "json_schema";
        body["response_format"]["json_schema"]["schema"] = request.Response.JSONSchema;
        body["max_tokens"] = llmserver::structuredAnswerTokens;
    }
    return json::encode(body);
}

Result<direct::StreamResult> streamCompletion(ConfigStore const& config, llmserver::LocalModels& models,
    Context const& context, ExecutionRequest const& request, direct::TokenCallback const& onToken)
{
    auto const model = TRY(chooseModel(models, request.ModelID));
    if (config.snapshot().local_models_disabled)
        return fail(
            direct::NewSafeRuntimeError(FailureCode::localModelsDisabled, "local models are disabled on this device"));
    // The endpoint keeps the server from being stopped as idle, however long the answer takes.
    auto const endpoint = TRY(models.ensureRunning(context, model, llmserver::serverMode::Chat));

    direct::StreamResult result;
    bool isCutOff = false;
    auto const onChunk = [&](llmserver::oaiStreamChunk const& chunk) {
        for (auto const& choice : chunk.choices) {
            result.Text += choice.delta.content;
            onToken(choice.delta.content);
            isCutOff |= choice.finish_reason == "length";
        }
        if (chunk.usage.prompt_tokens > 0)
            result.InputTokens = chunk.usage.prompt_tokens;
        if (chunk.usage.completion_tokens > 0)
            result.OutputTokens = chunk.usage.completion_tokens;
    };
    auto const response = TRY(
        llmserver::streamLLM(context, endpoint.BaseURL, completionBody(request, model.ID), onChunk, streamOptions));
    if (llmserver::isContextOverflow(response.errorBody))
        return fail(direct::NewSafeRuntimeError(FailureCode::contextTooLong, llmserver::errTextTooLong.message()));
    if (response.status != 200)
        return fail("local model HTTP {}", response.status);
    if (response.readError)
        return fail(*response.readError);
    if (isCutOff && !request.Response.JSONSchema.empty())
        return fail(direct::NewSafeRuntimeError("answer_too_long", "The model's answer became too long. Try again."));
    if (isCutOff) {
        result.Text += llmserver::cutOffNote;
        onToken(llmserver::cutOffNote);
    }
    return result;
}

// What fails on this computer holds no secrets, so the error's text may say why.
Result<direct::StreamResult> explained(Result<direct::StreamResult> result)
{
    if (result || result.error().is(Cause::Cancelled) || result.error().detail<direct::SafeRuntimeError>())
        return result;
    return fail(direct::NewSafeRuntimeError("provider_error", result.error().text()));
}

// A direct adapter runs the turns; this one adds the current model list and its own error messages.
class localLlamaAdapter final : public Adapter {
public:
    localLlamaAdapter(
        llmserver::LocalModels& models, std::string runnerID, std::shared_ptr<Adapter> turns, Clock const& clock)
        : models_(models)
        , runnerID_(std::move(runnerID))
        , turns_(std::move(turns))
        , clock_(clock)
    {
    }

    Result<ProviderInstance> Describe(Context const&) override
    {
        auto instance = describeInstance(runnerID_, clock_.now());
        bool canChat = false;
        for (auto const& model : models_.ListInstalled().value_or(std::vector<llmserver::Installed>())) {
            if (text::isBlank(model.ID))
                continue; // a stray file must not make the whole descriptor invalid
            instance.Models.push_back(
                { .ID = model.ID, .Label = model.ID, .Purpose = std::string(toString(model.Purpose)) });
            canChat |= models_.isForChat(model);
        }
        if (!canChat)
            instance.Health.Message = "Install an on-device model to use local AI";
        else if (!models_.isServerInstalled())
            instance.Health.Message = "The program llama-server was not found";
        if (!instance.Health.Message.empty())
            instance.Health.State = "unavailable";
        return instance;
    }

    Result<> Interrupt(Context const& context, std::string_view segmentId) override
    {
        if (!turns_->Interrupt(context, segmentId))
            return fail(Error("local model segment is not running", direct::errSegmentNotRunning));
        return {};
    }

    Result<> ResolveApproval(Context const&, std::string_view, ApprovalResolution const&) override
    {
        return fail("local model does not request approvals");
    }

    Result<> ResolveQuestion(Context const&, std::string_view, QuestionResolution const&) override
    {
        return fail("local model does not ask structured questions");
    }

    Result<SessionHandle> Resume(Context const&, ExecutionRequest const&) override
    {
        return fail("local model sessions cannot resume");
    }

    Result<SessionHandle> Start(Context const& context, ExecutionRequest const& request) override
    {
        if (auto const instance = TRY(Describe(context)); !instance.Health.ready()) {
            Error const unavailable("local model is unavailable");
            return fail(models_.preferredInstalledModel()
                    ? unavailable
                    : direct::NewSafeRuntimeError(FailureCode::noLocalModel, unavailable.text()));
        }
        auto handle = turns_->Start(context, request);
        if (!handle && handle.error().is(direct::errSegmentAlreadyRunning))
            return fail(Error("local model segment is already running", direct::errSegmentAlreadyRunning));
        return handle;
    }

    Result<> Steer(Context const&, std::string_view, std::string_view) override
    {
        return fail("local model turns cannot be steered");
    }

    Result<> Stop(Context const& context, std::string_view segmentId) override
    {
        return turns_->Stop(context, segmentId);
    }

private:
    llmserver::LocalModels& models_;
    std::string const runnerID_;
    std::shared_ptr<Adapter> const turns_;
    Clock const& clock_;
};

} // namespace

Result<std::shared_ptr<Adapter>> newLocalLlamaAdapter(
    ConfigStore const& config, llmserver::LocalModels& models, std::string runnerID, Tasks& tasks, Clock const& clock)
{
    if (text::isBlank(runnerID))
        return fail("local model runtime is not configured");
    direct::Config const turns {
        .Instance = describeInstance(runnerID, clock.now()),
        .Stream
        = [&config, &models](auto const&... turn) { return explained(streamCompletion(config, models, turn...)); },
    };
    return std::make_shared<localLlamaAdapter>(
        models, std::move(runnerID), TRY(direct::New(turns, tasks, clock)), clock);
}

} // namespace zelvik::providers
