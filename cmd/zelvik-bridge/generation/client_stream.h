// Sends a generation to an HTTP client, for the routes of every feature that produces generations.
#pragma once

#include "generation/registry.h"
#include "net/http.h"

namespace zelvik::generation {

Result<> forwardContentChunk(http::Reply&, std::string_view text);

// Writes frames until the queue is closed and empty, the context ends or a write fails.
void forwardFrames(Context const&, FrameQueue&, http::Reply&);

// Writes the grounding and the text so far, then the live frames, or "[DONE]" if the generation has finished.
void forwardSubscription(Context const&, Subscription const&, http::Reply&);

// The handlers of /chat/active, /chat/attach and /chat/stop.
void handleChatActive(genRegistry&, http::Request&, http::Reply&);
void handleChatAttach(genRegistry&, http::Request&, http::Reply&);
void handleChatStop(genRegistry&, http::Request&, http::Reply&);

} // namespace zelvik::generation
