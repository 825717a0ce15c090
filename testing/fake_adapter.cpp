#include "testing/fake_adapter.h"

#include "base/crypto.h"
#include "base/log.h"

namespace zelvik::testing {

using namespace airuntimeprotocol;

ProviderInstance sampleProviderInstance(std::string id)
{
    return {
        .SchemaVersion = SchemaVersion,
        .ID = std::move(id),
        .Provider = "fake",
        .AdapterID = "fake",
        .Transport = "local-cli",
        .Label = "Fake provider",
        .RunnerID = "desktop:local",
        .Location = "desktop",
        .Capabilities = { .TextOutput = true,
            .Tools = true,
            .StructuredOutput = true,
            .Sessions = true,
            .Resume = true,
            .Steer = true,
            .Interrupt = true,
            .Approvals = true,
            .Questions = true },
        .Health = { .State = "ready", .Version = "1.0.0", .CheckedAt = systemClock().now() },
        .Models = { { .ID = "model-a", .Label = "Model A" } },
    };
}

ExecutionRequest sampleExecutionRequest()
{
    return {
        .SchemaVersion = SchemaVersion,
        .RequestID = "request-1",
        .TenantID = 1,
        .UserID = 2,
        .LogicalConversationID = "conversation-1",
        .SegmentID = "segment-1",
        .ProviderInstanceID = "fake-desktop",
        .RunnerID = "desktop:local",
        .Profile = "chat",
        .Operation = "respond",
        .PermissionPosture = "ask",
        .Input = "Hi",
    };
}

std::vector<EventEnvelope> readAllEvents(EventStream& stream)
{
    auto const context = Context::background().withTimeout(std::chrono::seconds(100));
    std::vector<EventEnvelope> events;
    while (auto event = stream.next(context))
        events.push_back(*std::move(event));
    return events;
}

std::vector<std::string> outline(std::vector<EventEnvelope> const& events)
{
    std::vector<std::string> lines;
    for (auto const& event : events) {
        auto const detail = event.Data.Status + event.Data.Text + event.Data.Code;
        lines.push_back(detail.empty() ? event.Kind : event.Kind + " " + detail);
    }
    return lines;
}

bool FakeAdapter::Turn::emit(std::string kind, EventData data)
{
    ++sequence;
    return events->push(context,
        { SchemaVersion, eventIdPrefix + std::to_string(sequence), request.LogicalConversationID, request.SegmentID,
            sequence, systemClock().now(), std::move(kind), std::move(data) });
}

void FakeAdapter::Turn::answer(std::string const& text)
{
    emit(EventKind::statusChanged, { .Status = "running" });
    emit(EventKind::messageDelta, { .Text = text, .Role = "assistant" });
    emit(EventKind::messageCompleted, { .Text = text, .Role = "assistant" });
    emit(EventKind::statusChanged, { .Status = "completed" });
}

FakeAdapter::FakeAdapter(ProviderInstance instance)
    : instance_(std::move(instance))
    , script_([](Turn& turn) { turn.answer("Hello"); })
    , tasks_(lifetime_.context(), silentLog())
{
}

FakeAdapter::~FakeAdapter()
{
    lifetime_.cancel();
}

void FakeAdapter::setScript(Script script)
{
    std::lock_guard lock(mutex_);
    script_ = std::move(script);
}

void FakeAdapter::setInstance(ProviderInstance instance)
{
    std::lock_guard lock(mutex_);
    instance_ = std::move(instance);
}

void FakeAdapter::setNativeSessionRef(std::string reference)
{
    std::lock_guard lock(mutex_);
    nativeSessionRef_ = std::move(reference);
}

void FakeAdapter::setFailure(std::string operation, std::optional<Error> error)
{
    std::lock_guard lock(mutex_);
    failures_.insert_or_assign(std::move(operation), std::move(error));
}

std::vector<std::string> FakeAdapter::calls() const
{
    std::lock_guard lock(mutex_);
    return calls_;
}

std::vector<ExecutionRequest> FakeAdapter::requests() const
{
    std::lock_guard lock(mutex_);
    return requests_;
}

Result<ProviderInstance> FakeAdapter::Describe(Context const&)
{
    std::lock_guard lock(mutex_);
    TRY(scriptedFailure("Describe"));
    return instance_;
}

Result<> FakeAdapter::Interrupt(Context const&, std::string_view segmentId)
{
    return control("Interrupt", segmentId);
}

Result<> FakeAdapter::ResolveApproval(Context const&, std::string_view segmentId, ApprovalResolution const& answer)
{
    return control(
        "ResolveApproval", segmentId, fmt::format("{} {} {}", answer.RequestID, answer.Decision, answer.Scope));
}

Result<> FakeAdapter::ResolveQuestion(Context const&, std::string_view segmentId, QuestionResolution const& answer)
{
    return control("ResolveQuestion", segmentId, fmt::format("{} {}", answer.RequestID, answer.Answer));
}

Result<SessionHandle> FakeAdapter::Resume(Context const& context, ExecutionRequest const& request)
{
    return run("Resume", context, request);
}

Result<SessionHandle> FakeAdapter::Start(Context const& context, ExecutionRequest const& request)
{
    return run("Start", context, request);
}

Result<> FakeAdapter::Steer(Context const&, std::string_view segmentId, std::string_view input)
{
    return control("Steer", segmentId, input);
}

Result<> FakeAdapter::Stop(Context const&, std::string_view segmentId)
{
    return control("Stop", segmentId);
}

Result<> FakeAdapter::Close()
{
    return control("Close", {});
}

Result<> FakeAdapter::scriptedFailure(std::string const& operation) const
{
    if (auto const failure = failures_.find(operation); failure != failures_.end() && failure->second)
        return fail(*failure->second);
    return {};
}

Result<> FakeAdapter::control(std::string const& operation, std::string_view segmentId, std::string_view arguments)
{
    std::lock_guard lock(mutex_);
    calls_.push_back(arguments.empty() ? operation : fmt::format("{} {}", operation, arguments));
    TRY(scriptedFailure(operation));
    if (auto const turn = controls_.find(segmentId); turn != controls_.end())
        turn->second->tryPush(calls_.back());
    return {};
}

Result<SessionHandle> FakeAdapter::run(
    std::string const& operation, Context const& context, ExecutionRequest const& request)
{
    std::lock_guard lock(mutex_);
    calls_.push_back(operation);
    requests_.push_back(request);
    TRY(scriptedFailure(operation));
    auto const prefix = TRY(crypto::randomHex(8)) + "-";
    auto const events = std::make_shared<EventQueue>(16);
    auto const controls = std::make_shared<Queue<std::string>>(64);
    controls_.insert_or_assign(request.SegmentID, controls);
    tasks_.start("fake turn", [=, script = script_](Context const& lifetime) {
        Cancellation cancellation(context);
        OnCancel const stopWithAdapter(lifetime, [&] { cancellation.cancel(); });
        Turn turn { cancellation.context(), request, prefix, events, controls };
        script(turn);
        events->close();
    });
    return SessionHandle { nativeSessionRef_, EventStream(events) };
}

} // namespace zelvik::testing
