/*
 * Serves generations over HTTP: one handler reports the current state as JSON, one streams the
 * answer as events, and one requests a stop. Attaching first replays what the subscription had
 * collected and then forwards frames from its queue until the queue closes, the context ends or a
 * write fails. An unknown conversation isn't an error: each handler gives an empty or negative
 * reply with status 200.
 */
#include "generation/client_stream.h"

#include "base/text.h"
#include "generation/frames.h"

namespace zelvik::generation {

namespace {

// The size is checked before a frame is added, so a batch can exceed it by part of one frame: 60
// KiB waiting plus a 10 KiB frame makes 70 KiB.
constexpr std::size_t writeBatchSize = 64 << 10;

struct StopRequest {
    std::string conversationId;
    static constexpr auto fields = json::fields(json::field("conversationId", &StopRequest::conversationId));
};

std::shared_ptr<activeGen> requestedGeneration(genRegistry& registry, http::Request const& request)
{
    return registry.get(text::trim(request.queryValue("conversationId")));
}

} // namespace

Result<> forwardContentChunk(http::Reply& reply, std::string_view text)
{
    return reply.write(contentChunkFrame(text));
}

void forwardFrames(Context const& context, FrameQueue& frames, http::Reply& reply)
{
    // pop() waits for a frame, while tryPop() below doesn't, so a lone frame is sent at once.
    while (auto const first = frames.pop(context)) {
        // Frames that are already waiting go out in the same write, so a client that is behind catches up.
        std::string batch = **first;
        while (batch.size() < writeBatchSize) {
            auto const next = frames.tryPop();
            if (!next)
                break;
            batch += **next;
        }
        // During a shutdown this may be the end of the stream, so it is still written.
        if (!reply.write(batch) || context.ended())
            return;
    }
}

void forwardSubscription(Context const& context, Subscription const& subscription, http::Reply& reply)
{
    if (!subscription.grounding.empty() && !http::writeSSE(reply, groundingEvent, subscription.grounding))
        return;
    // The missed deltas go out as one chunk: "a" and "b" arrive as "ab".
    if (!subscription.content.empty() && !forwardContentChunk(reply, subscription.content))
        return;
    // For a live generation nothing is added at the end: the closing "[DONE]" is a frame that the
    // producer records, and it comes through the queue.
    if (subscription.done())
        (void)reply.write(doneFrame);
    else
        forwardFrames(context, *subscription.frames, reply);
}

void handleChatActive(genRegistry& registry, http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "GET"))
        return;
    auto const generation = requestedGeneration(registry, request);
    auto const snapshot = generation ? generation->snapshot() : genSnapshot();
    http::writeJSON(reply, 200,
        json::Object { { "active", snapshot.Active }, { "state", snapshot.State },
            { "contentSoFar", snapshot.ContentSoFar }, { "model", snapshot.Model } });
}

void handleChatAttach(genRegistry& registry, http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "GET"))
        return;
    // Subscribed before the headers are sent: a client that has them gets every later frame.
    auto const generation = requestedGeneration(registry, request);
    // An empty Subscription counts as done, so the client of an unknown conversation gets just
    // "[DONE]". This local holds the queue, so returning unsubscribes the client while the
    // generation goes on.
    auto const subscription = generation ? generation->subscribe() : Subscription();
    if (http::beginEventStream(reply))
        forwardSubscription(request.context, subscription, reply);
}

void handleChatStop(genRegistry& registry, http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "POST"))
        return;
    auto const stop = http::readJSON<StopRequest>(request);
    if (!stop)
        return http::writeError(reply, 400, "bad JSON: " + stop.error().text());
    // "stopped" is false if nothing was running, for example because the generation had already
    // finished.
    http::writeJSON(reply, 200, json::Object { { "stopped", registry.cancel(text::trim(stop->conversationId)) } });
}

} // namespace zelvik::generation
