#include "speech/transcribe_sockets.h"

#include "api/origins.h"
#include "base/log.h"
#include "base/text.h"
#include "net/websocket.h"

namespace zelvik::speech {
namespace {

constexpr int normalClosure = 1000;
constexpr std::size_t ingestMessageLimit = 1 << 20;

// Returns why it stopped.
std::string receiveAudio(Context const& context, http::WebSocket& socket, transcribeSession& session)
{
    while (true) {
        auto const message = socket.receive(context);
        if (!message) {
            session.endIngest();
            return "read error: " + message.error().text();
        }
        std::string_view const data = message->data;
        if (!message->binary && text::trim(data) == "end") {
            session.endIngest();
            socket.close(normalClosure, "ended");
            return "client end";
        }
        if (!message->binary || data.size() < 3)
            continue;
        // Any other refusal, such as an unknown channel, only drops the message.
        if (!session.ingest(static_cast<unsigned char>(data[0]), decodeSamples(data.substr(1))) && session.isDone()) {
            socket.close(normalClosure, "session finished");
            return "session finished";
        }
    }
}

Result<> writeTranscribeEvent(http::WebSocket& socket, transcribeEvent const& event)
{
    return socket.sendText(json::encode(event));
}

Result<> sendEvents(Context const& context, http::WebSocket& socket, transcribeSession& session)
{
    auto [past, live] = session.subscribe();
    for (auto const& event : std::exchange(past, {}))
        TRY(writeTranscribeEvent(socket, event));
    while (auto const event = live->pop(context))
        TRY(writeTranscribeEvent(socket, *event));
    return live->closed() ? Result<>() : context.check();
}

} // namespace

void handleTranscribeIngest(Log& log, transcribeSession& session, http::Request& request, http::Reply& reply)
{
    auto const socket
        = http::acceptWebSocket(request, reply, api::bridgeWSOriginPatterns(), { .messageLimit = ingestMessageLimit });
    if (!socket)
        return;
    session.markIngestAttached();
    log("[transcribe] session {} ingest attached", session.id());
    auto const reason = receiveAudio(request.context, **socket, session);
    log("[transcribe] session {} ingest detached: {}", session.id(), reason);
}

void handleTranscribeEvents(transcribeSession& session, http::Request& request, http::Reply& reply)
{
    auto const socket = http::acceptWebSocket(request, reply, api::bridgeWSOriginPatterns());
    if (socket && sendEvents(request.context, **socket, session))
        (*socket)->close(normalClosure, "done");
}

} // namespace zelvik::speech
