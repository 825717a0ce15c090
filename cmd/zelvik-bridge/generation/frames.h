// The frames of a generation: each is one whole server-sent event. http::sseFrame() builds those of other shapes.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace zelvik::airuntimeprotocol {
struct EventEnvelope;
}

namespace zelvik::generation {

inline constexpr char doneFrame[] = "data: [DONE]\n\n";
inline constexpr char groundingEvent[] = "grounding_sources";

// data: {"choices":[{"delta":{"content":text}}]}
std::string contentChunkFrame(std::string_view text);

// The event "error" with the data {"error":message}.
std::string errorFrame(std::string_view message);

// The event "runtime" with the envelope as its data.
std::string canonicalRuntimeFrame(airuntimeprotocol::EventEnvelope const&);

// The text of a content chunk; empty for any other frame.
std::string parseDeltaContent(std::string_view frame);

// The data lines joined by line breaks if the frame is the named event; otherwise empty.
std::string parseSSEEventPayload(std::string_view frame, std::string_view event);

// The first data line that is an envelope with a kind. The event name is not checked.
std::optional<airuntimeprotocol::EventEnvelope> parseCanonicalRuntimeFrame(std::string_view frame);

} // namespace zelvik::generation
