/*
 * Checks a provider's events and folds them into the completion's result. Events first have to
 * pass validateLifecycleCompletionEvent(), then apply() takes over what matters from them, and
 * finish() judges the whole once the stream has ended. An error event doesn't end the reading; it
 * is remembered in the result and makes finish() fail.
 */
#include "completions/completion_events.h"

#include "base/text.h"
#include "completions/response_schema.h"

namespace zelvik::completions {

using namespace airuntimeprotocol;

std::unexpected<Error> failWith(runs::lifecycleCompletionResult& result, std::string code, Error error)
{
    result.Failure = { std::move(code), error.text() };
    return fail(std::move(error));
}

Result<> CompletionEvents::validateLifecycleCompletionEvent(Event const& event)
{
    if (event.LogicalConversationID != request_.LogicalConversationID || event.SegmentID != request_.SegmentID)
        return fail("lifecycle runtime event identity does not match its request");
    // Gaps are fine, repeats are not: after 5, 7 passes, but 5 and 4 fail. The mark below advances
    // only for a valid event.
    if (event.Sequence <= lastSequence_)
        return fail("lifecycle runtime event sequence is not strictly increasing");
    TRY(within("invalid lifecycle runtime event", event.Validate()));
    lastSequence_ = event.Sequence;
    return {};
}

Result<> CompletionEvents::apply(Event const& event)
{
    auto const& data = event.Data;
    if (event.Kind == EventKind::error) {
        result_.Failure = { text::firstNonBlank({ data.Code, "runtime" }),
            text::firstNonBlank({ data.Message, "lifecycle runtime failed" }) };
    } else if (event.Kind == EventKind::usageUpdated) {
        result_.Usage = data.Usage;
    } else if (event.Kind == EventKind::statusChanged) {
        auto const& status = result_.TerminalStatus = text::toLower(text::trim(data.Status));
        // Keeps the details of an earlier error event, which say more than this general text.
        if (text::isOneOf(status, { "failed", "cancelled" }) && !result_.Failure)
            result_.Failure = { status, "lifecycle runtime " + status };
    } else if (event.Kind == EventKind::messageCompleted) {
        // A later assistant message replaces an earlier one, so the last one is the answer. The
        // user's own messages are ignored.
        if (text::isOneOf(data.Role, { "", "assistant" }))
            result_.Content = data.FullText.empty() ? data.Text : data.FullText;
    } else if (text::isOneOf(event.Kind, { EventKind::approvalRequested, EventKind::questionRequested })) {
        return failWith(result_, "interaction_required", Error("lifecycle runtime requested interactive input"));
    }
    return {};
}

Result<> CompletionEvents::finish(std::string_view schema)
{
    if (result_.EventCount == 0)
        return fail("lifecycle runtime returned an empty event stream");
    // An error fails the turn even if a completed status came after it.
    if (result_.Failure)
        return fail(Error(result_.Failure->Message));
    if (result_.TerminalStatus != "completed")
        return fail("lifecycle runtime ended without a completed terminal status");
    if (text::isBlank(result_.Content))
        return fail("lifecycle runtime completed without output");
    if (schema.empty())
        return {};
    if (auto const valid = validateLifecycleStructuredOutput(schema, result_.Content); !valid)
        return failWith(result_, "invalid_structured_output", valid.error());
    return {};
}

} // namespace zelvik::completions
