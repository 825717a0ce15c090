#include "codeagent/runtime_mirror.h"

#include "base/crypto.h"
#include "base/text.h"
#include "generation/frames.h"
#include "lib/airuntimeprotocol/redaction.h"

#include <atomic>

namespace zelvik::codeagent {

using namespace airuntimeprotocol;

namespace {

// What a frame of another shape says about the run's progress.
std::string progressSummary(std::string_view frame)
{
    frame = text::trim(frame);
    if (!frame.starts_with("data:"))
        return {};
    auto const data = json::decode(text::trim(frame.substr(5)));
    if (!data || !data->object())
        return {};
    return firstCodeRuntimeValue(
        { data->textAt("message"), data->textAt("status"), data->textAt("phase"), data->textAt("type") });
}

} // namespace

std::string firstCodeRuntimeValue(std::initializer_list<std::string_view> texts)
{
    return text::firstNonBlank(texts);
}

bool isTerminalRuntimeStatus(std::string_view status)
{
    return text::isOneOf(
        text::toLower(text::trim(status)), { "completed", "failed", "stopped", "canceled", "cancelled" });
}

EventEnvelope newRuntimeEvent(std::string kind, EventData data, Clock const& clock)
{
    return {
        .SchemaVersion = SchemaVersion,
        .EventID = crypto::newUuid().value_or(""),
        .OccurredAt = clock.now(),
        .Kind = std::move(kind),
        .Data = std::move(data),
    };
}

bool RuntimeBinding::isBound() const
{
    return !text::isBlank(sessionID) && !text::isBlank(segmentID);
}

// Shared by the hooks of one generation.
struct RuntimeMirror::Mirrored {
    RuntimeBinding binding;
    std::atomic<bool> hasAnswer = false; // the provider itself has sent the complete answer
    std::atomic<bool> hasEnded = false;  // the run itself has said how it ended
};

void RuntimeMirror::appendCodeAgentRuntimeEvent(RuntimeBinding const& binding, std::string kind, EventData data) const
{
    if (binding.isBound())
        append(binding, newRuntimeEvent(std::move(kind), std::move(data), clock_));
}

void RuntimeMirror::append(RuntimeBinding const& binding, EventEnvelope event) const
{
    std::string const kind = event.Kind;
    auto& data = event.Data;
    data.Summary = sanitizeRuntimeSecrets(data.Summary); // a plan may need a password, but the ledger doesn't
    data.Text = redactSecretValues(data.Text);
    if (data.Question)
        data.Question->Prompt = redactSecretValues(data.Question->Prompt);
    if (!ledger_.AppendInternalEvent(
            { .sessionId = binding.sessionID, .segmentId = binding.segmentID }, std::move(event)))
        diagnostics_("code_runtime_persist result=error session={} segment={} kind={}", text::quote(binding.sessionID),
            text::quote(binding.segmentID), text::quote(kind));
}

void RuntimeMirror::bindCodeAgentRuntime(generation::activeGen& generation, RuntimeBinding const& binding) const
{
    if (!binding.isBound())
        return;
    auto const mirrored = std::make_shared<Mirrored>();
    mirrored->binding = binding;
    generation.bindRuntime([this, mirrored](std::string const& frame) { onFrame(*mirrored, frame); },
        [this, mirrored](
            std::string const& content, Result<> const& outcome) { onFinish(*mirrored, content, outcome); });
}

void RuntimeMirror::bindNewAutonomousBuildRuntime(
    generation::activeGen& generation, runs::RunRecord const& record) const
{
    RuntimeBinding const binding { record.RuntimeSessionID, record.RuntimeSegmentID };
    bindCodeAgentRuntime(generation, binding);
    appendCodeAgentRuntimeEvent(binding, EventKind::messageCompleted, { .Text = record.Spec, .Role = "user" });
    appendCodeAgentRuntimeEvent(binding, EventKind::planUpdated, { .Summary = record.Spec });
}

void RuntimeMirror::onFrame(Mirrored& mirrored, std::string const& frame) const
{
    if (auto event = generation::parseCanonicalRuntimeFrame(frame)) {
        if (event->Kind == EventKind::messageCompleted && event->Data.Role != "user")
            mirrored.hasAnswer = true;
        if (event->Kind == EventKind::statusChanged && isTerminalRuntimeStatus(event->Data.Status))
            mirrored.hasEnded = true;
        append(mirrored.binding, *std::move(event));
    } else if (auto text = generation::parseDeltaContent(frame); !text.empty()) {
        appendCodeAgentRuntimeEvent(
            mirrored.binding, EventKind::messageDelta, { .Text = std::move(text), .Role = "assistant" });
    } else if (auto summary = progressSummary(frame); !summary.empty()) {
        appendCodeAgentRuntimeEvent(mirrored.binding, EventKind::progressUpdated, { .Summary = std::move(summary) });
    }
}

void RuntimeMirror::onFinish(Mirrored& mirrored, std::string const& content, Result<> const& outcome) const
{
    auto const& binding = mirrored.binding;
    if (!outcome) {
        appendCodeAgentRuntimeEvent(binding, EventKind::error,
            { .Message = "The coding harness did not complete this run.", .Code = "coding_harness_failed" });
        return;
    }
    if (!text::isBlank(content) && !mirrored.hasAnswer)
        appendCodeAgentRuntimeEvent(binding, EventKind::messageCompleted, { .Text = content, .Role = "assistant" });
    if (!mirrored.hasEnded)
        appendCodeAgentRuntimeEvent(binding, EventKind::statusChanged, { .Status = "completed" });
}

} // namespace zelvik::codeagent
