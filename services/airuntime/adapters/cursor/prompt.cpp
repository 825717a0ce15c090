#include "services/airuntime/adapters/cursor/prompt.h"

#include "base/text.h"
#include "services/airuntime/adapters/cursor/requests.h"
#include "services/airuntime/provider_text.h"

namespace zelvik::airuntime::cursor {

using namespace airuntimeprotocol;
using namespace std::chrono_literals;
using json::Object;

namespace {

using Responses = Queue<Result<PromptResponse>>;

std::string canonicalStopReason(std::string_view reason)
{
    auto const known = text::toLower(text::trim(reason));
    if (text::isOneOf(known, { "error", "failed" }))
        return "failed";
    return text::isOneOf(known, { "canceled", "cancelled" }) ? "cancelled" : "completed";
}

// Otherwise the agent would go on. A real agent never answers the next prompt of the same session when that comes
// before it has confirmed the end of this one, and it may miss a cancellation that comes right after the prompt.
void cancelPrompt(Session& session, RPCConnection& agent, Responses& responses)
{
    cancelRequests(session, agent);
    auto const context = Context::background().withTimeout(cancelTimeout);
    while (!context.ended() && agent.notify("session/cancel", Object { { "sessionId", session.nativeId } })) {
        if (responses.pop(context.withTimeout(500ms)))
            return;
    }
}

// The call is a task of its own, so that it can go on for a moment when the turn is cancelled.
Result<PromptResponse> sendPrompt(Session& session, RPCConnection& agent, Tasks& tasks, json::Array const& content)
{
    TRY(session.context().check());
    Responses responses(1);
    auto const call = tasks.start("Cursor prompt", [&](Context const& context) {
        responses.tryPush(agent.call<PromptResponse>(
            context, "session/prompt", Object { { "sessionId", session.nativeId }, { "prompt", content } }));
    });
    if (!call)
        return fail(Error("the Cursor adapter is closed", Cause::Closed));
    auto response = responses.pop(session.context());
    if (!response)
        cancelPrompt(session, agent, responses);
    call.cancel();
    (void)call.join();
    return response ? *std::move(response) : fail(std::move(response).error());
}

} // namespace

void runPrompt(Sessions& sessions, Session& session, RPCConnection& agent, Tasks& tasks, json::Array const& content)
{
    session.emit(EventKind::statusChanged, { .Status = "running" });
    session.prompted = true;
    auto const response = sendPrompt(session, agent, tasks, content);
    if (response) {
        auto answer = completedAnswer(session.takeMessage(), session.request);
        answer.Role = "assistant";
        if (!answer.Text.empty())
            session.emit(EventKind::messageCompleted, std::move(answer));
    }
    sessions.remove(session.request.SegmentID, session);
    if (response)
        session.events.finish(canonicalStopReason(response->stopReason));
    else if (session.context().ended())
        session.events.finish("cancelled");
    else
        session.events.finishWithError("provider", response.error().text());
    session.close();
}

} // namespace zelvik::airuntime::cursor
