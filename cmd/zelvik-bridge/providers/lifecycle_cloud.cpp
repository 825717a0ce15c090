#include "providers/lifecycle_cloud.h"

#include "base/text.h"
#include "net/http_client.h"
#include "platform/system.h"

namespace zelvik::providers {

using namespace airuntimeprotocol;
using namespace std::chrono_literals;
using airuntime::direct::StreamResult;

namespace {

constexpr Duration exchangeTimeout = 30s;
constexpr std::size_t responseLimit = 1 << 20;
constexpr Duration firstPollInterval = 250ms;
constexpr Duration maxPollInterval = 2s;
constexpr int pollAttempts = 3;
constexpr Duration retryDelay = 100ms; // times the number of failures so far
constexpr Duration cancelTimeout = 5s;
constexpr Duration cancelPollInterval = 100ms;

struct lifecycleAsyncResult {
    std::string RequestID;
    std::uint64_t RunID = 0;
    std::string Status;
    std::string Content;
    std::uint64_t ProviderInstanceID = 0;
    std::string Provider;
    std::string AdapterID;
    std::string Transport;
    std::string RunnerRef;
    std::string Location;
    std::string Model;
    std::string AdapterVersion;
    std::string ErrorCode;
    std::string ErrorMessage;
    std::int64_t InputTokens = 0;
    std::int64_t OutputTokens = 0;
    std::int64_t CachedTokens = 0;
    std::int64_t CostMicros = 0;

    static constexpr auto fields = json::fields(json::field("RequestID", &lifecycleAsyncResult::RequestID),
        json::field("RunID", &lifecycleAsyncResult::RunID), json::field("Status", &lifecycleAsyncResult::Status),
        json::field("Content", &lifecycleAsyncResult::Content),
        json::field("ProviderInstanceID", &lifecycleAsyncResult::ProviderInstanceID),
        json::field("Provider", &lifecycleAsyncResult::Provider),
        json::field("AdapterID", &lifecycleAsyncResult::AdapterID),
        json::field("Transport", &lifecycleAsyncResult::Transport),
        json::field("RunnerRef", &lifecycleAsyncResult::RunnerRef),
        json::field("Location", &lifecycleAsyncResult::Location), json::field("Model", &lifecycleAsyncResult::Model),
        json::field("AdapterVersion", &lifecycleAsyncResult::AdapterVersion),
        json::field("ErrorCode", &lifecycleAsyncResult::ErrorCode),
        json::field("ErrorMessage", &lifecycleAsyncResult::ErrorMessage),
        json::field("InputTokens", &lifecycleAsyncResult::InputTokens),
        json::field("OutputTokens", &lifecycleAsyncResult::OutputTokens),
        json::field("CachedTokens", &lifecycleAsyncResult::CachedTokens),
        json::field("CostMicros", &lifecycleAsyncResult::CostMicros));
};

std::string normalizedStatus(lifecycleAsyncResult const& result)
{
    return text::toLower(text::trim(result.Status));
}

bool lifecycleCloudTerminal(lifecycleAsyncResult const& result)
{
    return text::isOneOf(normalizedStatus(result), { "completed", "failed", "cancelled", "outcome_unknown" });
}

bool isTransient(Error const& error)
{
    return !error.is(Cause::HttpStatus) || error.code() >= 500;
}

// The exchanges about one run in the cloud.
class CloudRun {
public:
    CloudRun(
        std::string endpoint, lifecycleCloudExecution const& execution, ExecutionRequest const& request, Clock& clock)
        : endpoint_(std::move(endpoint))
        , execution_(execution)
        , request_(request)
        , clock_(clock)
    {
    }

    // Returns the terminal result.
    Result<lifecycleAsyncResult> startAndWait(Context const& context)
    {
        auto result = TRY(lifecycleCloudRequest(
            context, { { "Operation", "start" }, { "System", request_.Instructions }, { "User", request_.Input } }));
        runId_ = result.RunID;
        TRY(checkIdentity(result, "start"));
        for (auto interval = firstPollInterval; !lifecycleCloudTerminal(result);
             interval = std::min(2 * interval, maxPollInterval)) {
            TRY(clock_.sleep(context, interval));
            result = TRY(lifecycleCloudPoll(context));
            TRY(checkIdentity(result, "poll"));
        }
        return result;
    }

    // Cancels the run, if there is one, and waits for its terminal status. Independent of the turn's context.
    Result<> lifecycleCloudCancel()
    {
        if (runId_ == 0)
            return {};
        auto const context = Context::background().withTimeout(cancelTimeout);
        auto result = TRY(lifecycleCloudRequest(context, { { "Operation", "cancel" }, { "RunID", runId_ } }));
        TRY(checkIdentity(result, "cancel"));
        while (!lifecycleCloudTerminal(result)) {
            result = TRY(within("confirm task-scoped cloud lifecycle cancellation", lifecycleCloudPoll(context)));
            TRY(checkIdentity(result, "cancel confirmation"));
            if (!lifecycleCloudTerminal(result) && !clock_.sleep(context, cancelPollInterval))
                return fail("task-scoped cloud lifecycle cancellation remained nonterminal");
        }
        return {};
    }

private:
    Result<> checkIdentity(lifecycleAsyncResult const& result, std::string_view step) const
    {
        if (result.RunID == 0 || result.RunID != runId_ || result.RequestID != request_.RequestID)
            return fail("task-scoped cloud lifecycle {} returned mismatched identity", step);
        return {};
    }

    Result<lifecycleAsyncResult> lifecycleCloudRequest(Context const& context, json::Object body) const
    {
        body.insert({ { "RequestID", request_.RequestID }, { "Role", execution_.Role },
            { "ProviderInstanceID", execution_.ProviderInstanceID }, { "Model", execution_.Model },
            { "ReasoningEffort", execution_.ReasoningEffort } });
        http::ClientRequest request {
            .method = "POST",
            .url = endpoint_,
            .body = json::encode(body),
            .timeout = exchangeTimeout,
            .bodyLimit = responseLimit,
            .truncateAtLimit = true,
            .redirects = 0,
        };
        request.headers.set("Content-Type", "application/json");
        request.headers.set("X-Code-Agent-Lifecycle-Profile-Token", execution_.Delegation.Token);
        request.headers.set("X-Code-Agent-Tenant", lifecycleDelegationTenant(execution_.Delegation));

        auto const response = TRY(http::send(context, request));
        if (response.status != 200 && response.status != 202) {
            auto const message = fmt::format("task-scoped cloud lifecycle completion HTTP {}", response.status);
            return fail(Error(message, Cause::HttpStatus, response.status));
        }
        return within("decode task-scoped cloud lifecycle response", json::decode<lifecycleAsyncResult>(response.body));
    }

    // Only polls are retried: a repeated start could run the completion twice.
    Result<lifecycleAsyncResult> lifecycleCloudPoll(Context const& context) const
    {
        for (int attempt = 1;; ++attempt) {
            auto result = lifecycleCloudRequest(context, { { "Operation", "poll" }, { "RunID", runId_ } });
            if (result || !isTransient(result.error()) || context.ended())
                return result;
            TRY(clock_.sleep(context, attempt * retryDelay));
            if (attempt == pollAttempts)
                return within("task-scoped cloud lifecycle poll exhausted retries", std::move(result));
        }
    }

    std::string const endpoint_;
    lifecycleCloudExecution const& execution_;
    ExecutionRequest const& request_;
    Clock& clock_;
    std::uint64_t runId_ = 0; // 0 until the cloud has named the run
};

Result<std::string> completionEndpoint(std::string_view profileUrl)
{
    constexpr std::string_view profilePath = "/lifecycle-profile";
    profileUrl = text::trim(profileUrl);
    if (!profileUrl.ends_with(profilePath))
        return fail("task-scoped cloud lifecycle URL is invalid");
    profileUrl.remove_suffix(profilePath.size());
    return fmt::format("{}/lifecycle-complete", profileUrl);
}

bool lifecycleCloudExecutorProvenanceMatches(
    lifecycleAsyncResult const& result, lifecycleProfileExecutor const& executor)
{
    auto const matches = [](std::string_view actual, std::string_view expected) {
        return !text::isBlank(actual)
            && (text::isBlank(expected) || text::equalsIgnoringCase(text::trim(actual), text::trim(expected)));
    };
    return matches(result.Provider, executor.Provider) && matches(result.AdapterID, executor.Adapter)
        && matches(result.Transport, executor.Transport) && matches(result.RunnerRef, executor.RunnerRef)
        && matches(result.Location, executor.Location);
}

Result<> checkAndRecordProvenance(lifecycleAsyncResult const& result, lifecycleCloudExecution const& execution)
{
    if (result.ProviderInstanceID != execution.ProviderInstanceID
        || text::trim(result.Model) != text::trim(execution.Model)
        || !lifecycleCloudExecutorProvenanceMatches(result, execution.ExpectedExecutor))
        return fail("task-scoped cloud lifecycle terminal result returned mismatched provenance");
    if (execution.ActualProvenance) {
        *execution.ActualProvenance = {
            .ProviderInstanceID = std::to_string(result.ProviderInstanceID),
            .Provider = result.Provider,
            .AdapterID = result.AdapterID,
            .Transport = result.Transport,
            .RunnerID = result.RunnerRef,
            .Location = result.Location,
            .ModelID = result.Model,
            .AdapterVersion = result.AdapterVersion,
        };
    }
    return {};
}

Error lifecycleCloudTerminalError(lifecycleAsyncResult const& result)
{
    constexpr char defaultMessage[] = "The task-scoped cloud lifecycle execution did not complete successfully";
    return airuntime::direct::NewSafeRuntimeError(
        text::isBlank(result.ErrorCode) ? normalizedStatus(result) : result.ErrorCode,
        text::isBlank(result.ErrorMessage) ? defaultMessage : result.ErrorMessage);
}

// Cancels a run that was given up because of the error, and adds to the error when that fails.
Error abandon(CloudRun& run, Error const& error)
{
    auto const cancelled = run.lifecycleCloudCancel();
    if (cancelled)
        return error;
    auto const message
        = fmt::format("{}; task-scoped cloud lifecycle cancellation was unconfirmed (outcome_unknown): {}",
            error.text(), cancelled.error().text());
    return Error(message, error.cause(), error.code());
}

} // namespace

std::string lifecycleDelegationTenant(lifecycleProfileDelegation const& delegation)
{
    auto const tenant = text::isBlank(delegation.TenantCode) ? environment("AGENT_TENANT") : delegation.TenantCode;
    return std::string(text::trim(tenant));
}

Result<StreamResult> lifecycleCloudComplete(
    Context const& context, lifecycleCloudExecution const& execution, ExecutionRequest const& request, Clock& clock)
{
    if (!execution.Delegation.complete() || execution.ProviderInstanceID == 0 || text::isBlank(execution.Role)
        || text::isBlank(execution.Model) || text::trim(execution.Model) != text::trim(request.ModelID))
        return fail("task-scoped cloud lifecycle execution is incomplete");

    CloudRun run(TRY(completionEndpoint(execution.Delegation.URL)), execution, request, clock);
    auto const result = run.startAndWait(context);
    if (!result)
        return fail(abandon(run, result.error()));

    TRY(checkAndRecordProvenance(*result, execution));
    if (result->Status != "completed")
        return fail(lifecycleCloudTerminalError(*result));
    if (text::isBlank(result->Content))
        return fail("task-scoped cloud lifecycle completion returned no content");
    return StreamResult {
        .Text = result->Content,
        .InputTokens = result->InputTokens,
        .OutputTokens = result->OutputTokens,
        .CachedTokens = result->CachedTokens,
        .Cost = static_cast<double>(result->CostMicros) / 1e6,
    };
}

} // namespace zelvik::providers
