// Sends audio to a running whisper-server. Calls may run concurrently.
#pragma once

#include "base/context.h"
#include "base/json.h"
#include "platform/files.h"

namespace zelvik::llmserver {

struct TranscriptionSegment {
    double Start = 0; // seconds from the start of the file
    double End = 0;
    std::string Text;

    static constexpr auto fields = json::fields(json::field("start", &TranscriptionSegment::Start),
        json::field("end", &TranscriptionSegment::End), json::field("text", &TranscriptionSegment::Text));
};

struct Transcription {
    std::string Language;
    double Duration = 0; // seconds
    std::string Text;
    std::vector<TranscriptionSegment> Segments;

    static constexpr auto fields = json::fields(json::field("language", &Transcription::Language),
        json::field("duration", &Transcription::Duration), json::field("text", &Transcription::Text),
        json::field("segments", &Transcription::Segments));
};

// The connection broke off or was refused: the server has died.
inline constexpr ErrorKind errServerLost { "the speech server was lost" };

// Transcribes a short WAV file in any language, with a timeout of 120 s. The text is not trimmed; it is empty for
// silence.
Result<std::string> TranscribeWAV(Context const&, std::string_view baseURL, std::string_view wav);

// Streams a WAV file of any length from disk; only the context limits the time. The language may be empty.
Result<Transcription> TranscribeFile(
    Context const&, std::string_view baseURL, Path const& wav, std::string_view language);

} // namespace zelvik::llmserver
