// Asks a llama-server for an answer, runs the tools that the model calls and asks again, up to a turn limit.
#pragma once

#include "base/log.h"
#include "chat/messages.h"
#include "mcp/catalogue.h"

namespace zelvik::chat {

// Takes one whole server-sent event per call.
using FrameWriter = std::function<void(std::string frame)>;

// The server rejected the first request, and that request offered tools.
inline constexpr ErrorKind toolUnsupportedError { "model does not support tools" };

struct LoopInput {
    std::string baseURL;
    std::string model;
    Messages messages;
    json::Array tools;         // empty for a model that gets none
    std::int64_t maxTurns = 0; // tools run in at most this many turns
};

// Streams the text and the tools' progress, and ends with "[DONE]" unless the context has ended. Fails only if the
// first request does, and has then written nothing. Later failures are logged and end the stream.
Result<> runToolLoop(Context const&, mcp::ToolCatalogue const&, LoopInput, FrameWriter const&, Log&);

// Returns the text of the last turn. Edit proposals and artifacts are not reported.
Result<std::string> runChatBuffered(Context const&, mcp::ToolCatalogue const&, LoopInput);

} // namespace zelvik::chat
