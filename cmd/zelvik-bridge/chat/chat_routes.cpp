/*
 * Answers the chat requests of local clients and picks one of three ways to deliver the model's
 * answer. A request is read, checked and turned into a prepared turn before any of the reply is
 * sent, so failures up to then get a proper HTTP status. The turn is then buffered into one JSON
 * completion, streamed for as long as the request lasts, or, if it streams and names a
 * conversation, run as a generation that outlives the request. Both streaming ways send the
 * grounding sources first. The routes for active, attach and stop work on the same registry of
 * generations.
 */
#include "chat/chat_routes.h"

#include "base/text.h"
#include "generation/client_stream.h"
#include "generation/frames.h"

namespace zelvik::chat {

namespace {

constexpr std::size_t requestLimit = 4 << 20;

Result<ChatRequest> readChatRequest(http::Request& request)
{
    auto const body = request.body(requestLimit);
    if (body)
        return within("parse request", json::decodeRequest<ChatRequest>(*body));
    // A body over the limit is reported like one that does not parse. The handler answers both
    // with 400, so the 413 never reaches the client.
    bool const tooLong = body.error().is(Cause::HttpStatus) && body.error().code() == 413;
    return fail(body.error().within(tooLong ? "parse request" : "read body"));
}

// The first kind that matches decides. Anything not in the table, such as a server that fails to
// spawn, becomes 500.
int statusOf(Error const& error)
{
    static constexpr std::pair<ErrorKind const*, int> statuses[] = { { &errInvalidRequest, 400 },
        { &errModelsDisabled, 403 }, { &errUnknownModel, 404 }, { &errManagerUnavailable, 503 } };
    for (auto const& [kind, status] : statuses) {
        if (error.is(*kind))
            return status;
    }
    return 500;
}

// The body's ID wins over the header's. A blank one counts as missing, so " " in the body falls
// through to the header, and an empty result means that the answer is not saved.
std::string conversationOf(ChatRequest const& chatRequest, http::Request const& request)
{
    auto const inBody = text::trim(chatRequest.conversation_id);
    return std::string(inBody.empty() ? text::trim(request.headers.get("X-Zelvik-Conversation-Id")) : inBody);
}

// Sends frames from a task of its own, which combines those that arrive during a write: one write per frame would halve
// the throughput. write() waits while the client is far behind, and drops the frame once the client has left.
class BatchingWriter {
public:
    // The task closes the queue once forwarding ends, so a write() that waits for room is released
    // when nobody reads any more.
    BatchingWriter(Context const& context, http::Reply& reply, Tasks& tasks)
        : context_(context)
        , sender_(tasks.start("chat stream", [this, &reply](Context const&) {
            generation::forwardFrames(context_, frames_, reply);
            frames_.close();
        }))
    {
        // Without a task nothing would empty the queue, and write() would block as soon as it is
        // full.
        if (!sender_)
            frames_.close();
    }
    ~BatchingWriter()
    {
        // Close before joining: the sender waits for frames until the queue is closed. The join is
        // needed because the task uses this object and the reply.
        frames_.close();
        (void)sender_.join();
    }

    void write(std::string frame) { frames_.push(context_, std::make_shared<std::string const>(std::move(frame))); }

private:
    Context const& context_;
    generation::FrameQueue frames_ { 1024 };
    // Declared last, because the task may use the context and the queue as soon as it is started.
    Task const sender_;
};

} // namespace

void ChatRoutes::registerRoutes(api::RouteTable& routes)
{
    auto const add = [&](std::string path, http::Handler handler) {
        routes.add({ std::move(path), api::Guard::localClient(), api::Profile::Desktop, std::move(handler) });
    };
    add("/v1/chat/completions", std::bind_front(&ChatRoutes::handleChatCompletions, this));
    // std::ref is needed because bind_front would otherwise store a copy of the registry.
    add("/chat/active", std::bind_front(generation::handleChatActive, std::ref(registry_)));
    add("/chat/attach", std::bind_front(generation::handleChatAttach, std::ref(registry_)));
    add("/chat/stop", std::bind_front(generation::handleChatStop, std::ref(registry_)));
}

void ChatRoutes::handleChatCompletions(http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "POST"))
        return;
    auto const chatRequest = readChatRequest(request);
    if (!chatRequest)
        return http::writeError(reply, 400, chatRequest.error().text());
    auto turn = chat_.prepareTurn(request.context, *chatRequest);
    if (!turn)
        return http::writeError(reply, statusOf(turn.error()), turn.error().text());

    // Without `stream` a conversation ID has no effect. The durable way takes the turn by move,
    // since its generation can outlive this call.
    if (!chatRequest->stream)
        replyBuffered(request.context, *turn, reply);
    else if (auto conversationID = conversationOf(*chatRequest, request); conversationID.empty())
        replyStreamed(request.context, *turn, reply);
    else
        replyDurably(request.context, std::move(conversationID), *std::move(turn), reply);
}

void ChatRoutes::replyBuffered(Context const& context, ChatTurn const& turn, http::Reply& reply)
{
    auto const answer = chat_.bufferAnswer(context, turn);
    if (!answer)
        return http::writeError(reply, 502, answer.error().text());
    json::Object const choice { { "index", 0 },
        { "message", json::Object { { "role", "assistant" }, { "content", *answer } } }, { "finish_reason", "stop" } };
    http::writeJSON(reply, 200, json::Object { { "choices", json::Array { choice } } });
}

void ChatRoutes::replyStreamed(Context const& context, ChatTurn const& turn, http::Reply& reply)
{
    // A client that has already left costs no model run.
    if (!http::beginEventStream(reply) || !reply.write(groundingSourcesFrame(turn.sources)))
        return;
    BatchingWriter writer(context, reply, tasks_);
    FrameWriter const write = std::bind_front(&BatchingWriter::write, &writer);
    // The headers are gone by now, so a failure can only be told as a frame. The done frame is
    // added just here because a successful answer brings its own.
    if (auto const streamed = chat_.streamAnswer(context, turn, write, LocalChat::Fallback::Logged); !streamed) {
        write(generation::errorFrame(streamed.error().text()));
        write(generation::doneFrame);
    }
}

void ChatRoutes::replyDurably(Context const& context, std::string conversationID, ChatTurn turn, http::Reply& reply)
{
    // Must come before the turn is moved into the generation.
    auto const sources = groundingSourcesFrame(turn.sources);
    // Started before the headers are sent, so a client that has them can attach to the generation or stop it.
    auto const frames = durable_.runDurableGeneration(std::move(conversationID), std::move(turn));
    reply.headers.set("X-Zelvik-Bridge-Owns-Persistence", "1");
    if (http::beginEventStream(reply) && reply.write(sources))
        generation::forwardFrames(context, *frames, reply);
    // Detaches this client, also when the stream could not begin. The generation goes on and its
    // answer is still saved.
    frames->close();
}

} // namespace zelvik::chat
