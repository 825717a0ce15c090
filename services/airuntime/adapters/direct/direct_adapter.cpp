#include "services/airuntime/adapters/direct/direct_adapter.h"

#include "base/text.h"
#include "services/airuntime/emitter.h"
#include "services/airuntime/session_table.h"

#include <algorithm>
#include <cmath>

namespace zelvik::airuntime::direct {

using namespace airuntimeprotocol;

namespace {

constexpr std::size_t queueCapacity = 16;
constexpr char genericFailure[] = "The AI provider could not complete this request";

bool isSafe(SafeRuntimeError const& error)
{
    auto const printable = [](unsigned char c) { return c == '\t' || c >= ' '; };
    return !error.Code.empty() && error.Code.size() <= 80 && text::isAlphanumericOr(error.Code, "_.:-")
        && !error.Message.empty() && error.Message.size() <= 1000 && std::ranges::all_of(error.Message, printable);
}

UsageEvent usageOf(StreamResult const& result)
{
    // Converting a double that doesn't fit is undefined. A clamped cost fails validation, as the real one would.
    double const micros = std::fmin(std::fmax(result.Cost * 1e6, -1), MaxUsageCostMicros + 1);
    UsageEvent usage {
        .InputTokens = result.InputTokens,
        .OutputTokens = result.OutputTokens,
        .CachedTokens = result.CachedTokens,
        .CostMicros = static_cast<std::int64_t>(micros),
    };
    if (result.CacheSplitKnown)
        usage.CacheSplit = { result.CacheReadTokens, result.CacheWriteTokens };
    return usage;
}

// What ends the running turns of one adapter. Shared with the turns, which may outlive the adapter.
using ActiveTurns = SessionTable<Cancellation>;

// One turn, whose segment is already in `active`. Destroying it frees the segment and then ends the stream, so a reader
// that saw the end can start the next turn at once.
class Turn {
public:
    Turn(ExecutionRequest const& request, std::shared_ptr<Cancellation> cancellation,
        std::shared_ptr<ActiveTurns> active, Clock const& clock)
        : request_(request)
        , cancellation_(std::move(cancellation))
        , active_(std::move(active))
        , emitter_(request, request.RequestID + "-", clock)
    {
        request_.Emit = [this](std::string eventId, std::string kind, EventData data) {
            emit(std::move(kind), std::move(data), std::move(eventId));
        };
    }

    ~Turn()
    {
        active_->remove(request_.SegmentID, *cancellation_);
        emitter_.close();
    }

    EventStream takeStream() { return emitter_.takeStream(queueCapacity); }

    void run(Context const& context, StreamFunc const& stream)
    {
        emit(EventKind::statusChanged, { .Status = "running" });
        auto const result = stream(context, request_, [this](std::string_view token) {
            if (!token.empty())
                emit(EventKind::messageDelta, { .Text = std::string(token), .Role = "assistant" });
        });
        if (!result)
            finishWithError(result.error());
        else if (emitResult(*result))
            emitter_.finish("completed");
        else
            finishWithError(Error("the result could not be delivered"));
    }

private:
    // Text that has arrived is delivered even after an interrupt; only a reader that leaves ends the wait.
    bool emit(std::string kind, EventData data, std::string eventId = {})
    {
        return emitter_.emit(Context::background(), std::move(kind), std::move(data), std::move(eventId));
    }

    // False when a tool call or an artifact was dropped: the turn must not then look complete.
    bool emitResult(StreamResult const& result)
    {
        for (auto const& call : result.ToolEvents) {
            auto const* kind = call.Error.empty() ? EventKind::toolCompleted : EventKind::toolFailed;
            ToolEvent const tool { .CallID = call.CallID, .Name = call.Name, .Result = call.Result };
            if (!emit(kind, { .Message = call.Error, .Tool = tool }))
                return false;
        }
        if (!result.Text.empty())
            emit(EventKind::messageCompleted, { .Text = result.Text, .Role = "assistant" });
        for (auto const& artifact : result.Artifacts) {
            if (!emit(EventKind::artifactCreated, { .Artifact = artifact.Ref, .Provenance = artifact.Provenance }))
                return false;
        }
        if (result.InputTokens > 0 || result.OutputTokens > 0 || result.CachedTokens > 0 || result.Cost > 0)
            emit(EventKind::usageUpdated, { .Usage = usageOf(result) });
        return true;
    }

    void finishWithError(Error const& error)
    {
        if (auto const* safe = error.detail<SafeRuntimeError>(); safe && isSafe(*safe))
            emitter_.finishWithError(safe->Code, safe->Message);
        else if (error.is(Cause::Cancelled))
            emitter_.finishWithError("cancelled", "The AI request was cancelled", "cancelled");
        else
            emitter_.finishWithError("provider_error", genericFailure);
    }

    ExecutionRequest request_;
    std::shared_ptr<Cancellation> const cancellation_;
    std::shared_ptr<ActiveTurns> const active_;
    Emitter emitter_;
};

class DirectAdapter final : public Adapter {
public:
    DirectAdapter(Config config, Tasks& tasks, Clock const& clock)
        : config_(std::move(config))
        , tasks_(tasks)
        , clock_(clock)
    {
    }

    Result<ProviderInstance> Describe(Context const&) override
    {
        auto instance = config_.Instance;
        if (config_.CurrentHealth)
            instance.Health = config_.CurrentHealth();
        return instance;
    }

    Result<> Interrupt(Context const&, std::string_view segmentId) override
    {
        auto const turn = active_->find(text::trim(segmentId));
        if (!turn)
            return fail(errSegmentNotRunning);
        turn->cancel();
        return {};
    }

    Result<> ResolveApproval(Context const&, std::string_view, ApprovalResolution const&) override { return {}; }

    Result<> ResolveQuestion(Context const&, std::string_view, QuestionResolution const&) override
    {
        return fail("direct provider does not ask structured questions");
    }

    Result<SessionHandle> Resume(Context const&, ExecutionRequest const&) override
    {
        return fail("direct provider sessions cannot resume");
    }

    Result<SessionHandle> Start(Context const& context, ExecutionRequest const& request) override
    {
        auto const cancellation = std::make_shared<Cancellation>(context);
        if (!active_->add(request.SegmentID, cancellation))
            return fail(errSegmentAlreadyRunning);
        auto turn = std::make_shared<Turn>(request, cancellation, active_, clock_);
        SessionHandle handle { .Events = turn->takeStream() };
        auto const task = tasks_.start(
            "direct turn", [turn = std::move(turn), cancellation, stream = config_.Stream](Context const& owner) {
                OnCancel const stopWithOwner(owner, [&] { cancellation->cancel(); });
                turn->run(cancellation->context(), stream);
            });
        if (!task)
            return fail(Error("direct provider could not start the turn", Cause::Closed));
        return handle;
    }

    Result<> Steer(Context const&, std::string_view, std::string_view) override
    {
        return fail("direct provider turns cannot be steered");
    }

    Result<> Stop(Context const& context, std::string_view segmentId) override
    {
        (void)Interrupt(context, segmentId); // fails when the turn is over
        return {};
    }

private:
    Config const config_;
    Tasks& tasks_;
    Clock const& clock_;
    std::shared_ptr<ActiveTurns> const active_ = std::make_shared<ActiveTurns>();
};

} // namespace

Result<std::shared_ptr<Adapter>> New(Config config, Tasks& tasks, Clock const& clock)
{
    TRY(within("invalid direct provider descriptor", config.Instance.Validate()));
    if (!config.Stream)
        return fail("direct provider stream is required");
    auto const& can = config.Instance.Capabilities;
    if (can.Sessions || can.Resume || can.Steer || can.Questions)
        return fail("direct provider advertises unsupported agent capabilities");
    if (can.Agentic && can.Agentic->AuthorizedToolCatalogue && !config.ToolCatalogue)
        return fail("direct provider advertises an unavailable tool catalogue");
    return std::make_shared<DirectAdapter>(std::move(config), tasks, clock);
}

Error NewSafeRuntimeError(std::string_view code, std::string_view message)
{
    SafeRuntimeError const safe { std::string(text::trim(code)), std::string(text::trim(message)) };
    return isSafe(safe) ? Error(safe.Message).withDetail(safe) : Error(genericFailure);
}

} // namespace zelvik::airuntime::direct
