// Speech to text: the whisper-server processes and live transcription.
#pragma once

#include "speech/transcribe_routes.h"

namespace zelvik::speech {

// Constructing it starts no thread and no process.
class Speech {
public:
    Speech(ListModels listModels, Tasks& tasks, Log& log, Clock& clock = systemClock())
        : log_(log)
        , whisper_(llmserver::whisperResolver(), tasks, log, clock)
        , live_(std::move(listModels), whisper_, tasks, log, clock)
    {
    }

    void registerRoutes(api::RouteTable& routes) { registerTranscribeRoutes(routes, live_, log_); }

    bool isTranscribing() const { return live_.isActive(); }
    llmserver::WhisperManager& WhisperModels() { return whisper_; }

    // The session first, so that stopping its server is not reported as a failed segment.
    void Shutdown()
    {
        live_.Shutdown();
        whisper_.Shutdown();
    }

private:
    Log& log_;
    llmserver::WhisperManager whisper_;
    LiveTranscription live_;
};

} // namespace zelvik::speech
