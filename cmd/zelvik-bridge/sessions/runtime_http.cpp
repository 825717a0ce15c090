#include "sessions/runtime_http.h"

namespace zelvik::sessions {

namespace {

constexpr struct {
    ErrorKind const& kind;
    int status;
} errorStatuses[] = {
    { errInvalidRequest, 400 },
    { errSignInRequired, 401 },
    { errUnknownResource, 404 },
    { errConflict, 409 },
    { errUpstreamFailed, 502 },
    { errUnavailable, 503 },
};

constexpr char requestFailed[] = "The AI runtime request could not be completed.";

} // namespace

api::Guard runtimeGuard()
{
    return api::Guard::listedOrigin([](http::Request&, http::Reply& reply) { writeLocalAIRuntimeError(reply, 403); });
}

void writeLocalAIRuntimeError(http::Reply& reply, int status)
{
    if (status == 401)
        return http::writeError(reply, status, "Bridge authentication is required.");
    if (status == 404)
        return http::writeError(reply, status, "AI runtime resource not found.");
    if (status == 507)
        return http::writeError(reply, status, "There is no space left on device.");
    http::writeError(reply, status, requestFailed);
}

void writeLocalAIRuntimeError(http::Reply& reply, Error const& error)
{
    if (isDiskFull(error))
        return writeLocalAIRuntimeError(reply, 507);
    if (error.is(errGrantRefused))
        return http::writeError(reply, 403, error.text());
    if (error.is(runtime::errLocalRuntimeAdmissionSegmentMismatch)) {
        constexpr auto message
            = "The conversation is attached to a different AI runtime. Switch it to the selected runtime to continue.";
        return http::writeJSON(
            reply, 409, json::Object { { "error", message }, { "Code", "segment_transition_required" } });
    }
    if (auto const code = databaseFailureCode(error); !code.empty())
        return http::writeJSON(reply, 503, json::Object { { "error", requestFailed }, { "Code", code } });
    if (error.is(Cause::Database))
        return writeLocalAIRuntimeError(reply, 503);
    for (auto const& [kind, status] : errorStatuses) {
        if (error.is(kind))
            return writeLocalAIRuntimeError(reply, status);
    }
    writeLocalAIRuntimeError(reply, 500);
}

void prepareLocalAIRuntimeSSE(http::Reply& reply)
{
    reply.headers.set("X-Accel-Buffering", "no");
    (void)http::beginEventStream(reply);
}

void writeLocalAIRuntimeSSE(http::Reply& reply, airuntimeprotocol::EventEnvelope const& event)
{
    (void)http::writeSSE(reply, "runtime", json::encode(event));
}

void finishLocalAIRuntimeSSE(http::Reply& reply)
{
    (void)http::writeSSE(reply, "done", "{}");
}

} // namespace zelvik::sessions
