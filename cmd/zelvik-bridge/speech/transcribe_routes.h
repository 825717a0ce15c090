// The routes under /transcribe/. A page creates a session; the other routes require its id and pin.
#pragma once

#include "api/route_table.h"
#include "speech/live_transcription.h"

namespace zelvik::speech {

void registerTranscribeRoutes(api::RouteTable&, LiveTranscription&, Log&);

} // namespace zelvik::speech
