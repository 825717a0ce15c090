// The two WebSockets of a transcription session. Each function accepts the upgrade and returns when the socket is
// closed; the caller has checked the pin.
#pragma once

#include "net/http.h"
#include "speech/transcribe_session.h"

namespace zelvik::speech {

// Audio in. A binary message is a channel index (one byte) and samples. The text "end", or a failed read, ends ingest.
void handleTranscribeIngest(Log&, transcribeSession&, http::Request&, http::Reply&);

// Events out, one JSON text message each: first the earlier ones, then the live ones.
void handleTranscribeEvents(transcribeSession&, http::Request&, http::Reply&);

} // namespace zelvik::speech
