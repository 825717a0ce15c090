// The bridge's live transcription: creates a session on a speech model's server, and finds it by id and pin. There is
// one at a time, except that a recording which outlasts its session goes on in a new one while the old one finishes.
#pragma once

#include "llmserver/installed_models.h"
#include "llmserver/whisper_manager.h"
#include "speech/transcribe_session.h"

namespace zelvik::speech {

inline constexpr ErrorKind errInvalidSessionRequest { "invalid session request" };
inline constexpr ErrorKind errSessionActive { "a transcription session is already active" };
inline constexpr ErrorKind errModelNotInstalled { "model not installed" };
inline constexpr ErrorKind errServerStart { "start whisper-server" };

// The same text for both, as it is sent to the caller.
inline constexpr ErrorKind errSessionNotFound { "session not found or pin mismatch" };
inline constexpr ErrorKind errPinMismatch { errSessionNotFound.message() };

using ListModels = std::function<Result<std::vector<llmserver::Installed>>()>;

// Thread-safe.
class LiveTranscription {
public:
    LiveTranscription(ListModels, llmserver::WhisperManager&, Tasks&, Log&, Clock&);
    ~LiveTranscription() { Shutdown(); }

    // Waits until the model's server is ready; the context limits only that wait. The new session may exist beside the
    // one that it continues, and no other that is in use.
    Result<std::shared_ptr<transcribeSession>> createSession(Context const&, std::vector<std::string> channels,
        std::string const& modelID, std::string_view continuedID = {});

    // A session can be found until it has finished.
    Result<std::shared_ptr<transcribeSession>> transcribeSessionFor(std::string_view id, std::string_view pin) const;

    bool isActive() const; // a session is being created, or has not finished

    // Finishes the session at once and refuses new ones with errShuttingDown.
    void Shutdown();

private:
    Result<> beginCreating(std::string_view continuedID);
    Result<llmserver::Installed> findSpeechModel(std::string const& id) const;
    Result<> startServer(Context const&, llmserver::Installed const&);
    Result<std::shared_ptr<transcribeSession>> startSession(
        Context const&, std::vector<std::string> const& channels, std::string const& modelID);
    Result<std::string> transcribe(llmserver::Installed const&, Context const&, std::string_view wav);
    void release();

    ListModels const listModels_;
    llmserver::WhisperManager& whisper_;
    Tasks& tasks_;
    Log& log_;
    Clock& clock_;

    mutable std::mutex transcribeMu_;                          // guards the fields below; taken before a session's lock
    std::vector<std::shared_ptr<transcribeSession>> sessions_; // that have not finished
    bool transcribeCreating_ = false;
    bool shutDown_ = false;
};

} // namespace zelvik::speech
