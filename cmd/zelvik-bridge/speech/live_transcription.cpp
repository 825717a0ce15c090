/*
 * Creates transcription sessions and keeps the speech model's server running for them. Creation
 * first reserves the only slot under the lock, then finds the model and starts the server without
 * the lock, and at last adds the session to the list. Sessions call back into transcribe for their
 * audio and into release when they finish, which removes them and lets the server go after the
 * last one.
 */
#include "speech/live_transcription.h"

#include "base/crypto.h"
#include "base/log.h"
#include "base/text.h"
#include "llmserver/whisper_client.h"

namespace zelvik::speech {
namespace {

using namespace std::chrono_literals;
using llmserver::Installed;
using llmserver::speechEngine;

constexpr std::size_t maxChannels = 2;
constexpr std::size_t maxChannelName = 16;

// Trims in place, so the session gets the names in the form in which they were checked.
Result<> trimAndCheckChannels(std::vector<std::string>& channels)
{
    if (channels.empty() || channels.size() > maxChannels)
        return fail(Error(fmt::format("channels must have 1 to {} entries", maxChannels), errInvalidSessionRequest));
    for (auto& name : channels) {
        name = std::string(text::trim(name));
        if (name.empty() || name.size() > maxChannelName) {
            return fail(Error(
                fmt::format("channel names must be 1 to {} characters", maxChannelName), errInvalidSessionRequest));
        }
    }
    return {};
}

} // namespace

LiveTranscription::LiveTranscription(
    ListModels listModels, llmserver::WhisperManager& whisper, Tasks& tasks, Log& log, Clock& clock)
    : listModels_(std::move(listModels))
    , whisper_(whisper)
    , tasks_(tasks)
    , log_(log)
    , clock_(clock)
{
}

Result<std::shared_ptr<transcribeSession>> LiveTranscription::createSession(
    Context const& context, std::vector<std::string> channels, std::string const& modelID, std::string_view continuedID)
{
    TRY(trimAndCheckChannels(channels));
    TRY(beginCreating(continuedID));
    // The result is not unwrapped here, because the reservation has to be cleared after a failure
    // as well. Otherwise every later request would be refused with errSessionActive.
    auto session = startSession(context, channels, modelID);
    {
        std::lock_guard lock(transcribeMu_);
        transcribeCreating_ = false;
    }
    if (session) {
        log_("[transcribe] session {} created: channels=[{}] model={}", (*session)->id(), text::join(channels, " "),
            modelID);
    }
    return session;
}

bool LiveTranscription::isActive() const
{
    std::lock_guard lock(transcribeMu_);
    return transcribeCreating_ || !std::ranges::all_of(sessions_, &transcribeSession::isDone);
}

// Checks and reserves under one lock, so of two simultaneous requests only one gets through.
// Sessions that are unfinished but not in use don't block a new one; they are cancelled. The
// continued session is exempt from both.
Result<> LiveTranscription::beginCreating(std::string_view continuedID)
{
    std::unique_lock lock(transcribeMu_);
    if (shutDown_)
        return fail(llmserver::errShuttingDown);
    auto others = sessions_;
    std::erase_if(others, [&](auto const& session) { return session->id() == continuedID; });
    if (transcribeCreating_ || std::ranges::any_of(others, &transcribeSession::isInUse))
        return fail(errSessionActive);
    transcribeCreating_ = true;
    // A cancelled session that finishes calls release, which takes this same mutex, so it must be
    // free by then.
    lock.unlock();
    for (auto const& abandoned : others)
        abandoned->cancel();
    return {};
}

Result<Installed> LiveTranscription::findSpeechModel(std::string const& id) const
{
    auto const models = TRY(listModels_());
    auto const model = std::ranges::find(models, id, &Installed::ID);
    if (model == models.end())
        return fail(Error(fmt::format("{}: {}", errModelNotInstalled.message(), id), errModelNotInstalled));
    if (model->Kind != llmserver::ModelKind::Speech)
        return fail(Error(fmt::format("model {} is not a speech model", id), errInvalidSessionRequest));
    return *model;
}

Result<> LiveTranscription::startServer(Context const& context, Installed const& model)
{
    auto const endpoint = whisper_.EnsureRunning(context, model.ID, model.ModelPath, speechEngine);
    if (endpoint)
        return {};
    auto const& error = endpoint.error();
    // Passed on unchanged, so that callers can tell a shutdown from a server that failed to start.
    if (error.is(llmserver::errShuttingDown))
        return fail(error);
    log_("[transcribe] whisper-server spawn failed for model {} on engine {}: {}", model.ID, toString(speechEngine),
        error.text());
    if (error.is(llmserver::ErrBinaryNotFound)) {
        return fail(Error(
            "This installation is missing the transcription engine. Reinstall Zelvik to restore it.", errServerStart));
    }
    return fail(Error(error.within(errServerStart.message()).text(), errServerStart));
}

Result<std::shared_ptr<transcribeSession>> LiveTranscription::startSession(
    Context const& context, std::vector<std::string> const& channels, std::string const& modelID)
{
    auto const model = TRY(findSpeechModel(modelID));
    TRY(startServer(context, model));

    // The model is copied into the callback, which is used long after this function has returned.
    transcribeSession::Options options {
        .channels = channels,
        .transcribe = std::bind_front(&LiveTranscription::transcribe, this, model),
        .onFinished = [this] { release(); },
    };
    std::lock_guard lock(transcribeMu_);
    // Checked again because Shutdown may have run while the server was starting. Under this lock a
    // session is either refused here or already listed when Shutdown copies the list.
    if (shutDown_)
        return fail(llmserver::errShuttingDown);
    sessions_.push_back(TRY(
        within("create session", transcribeSession::newTranscribeSession(std::move(options), tasks_, log_, clock_))));
    // Lasts until release sets it back to zero.
    whisper_.KeepWarm(4h);
    return sessions_.back();
}

// Each attempt asks for the server again, which starts it if it is gone. After a lost server the
// same audio is sent once more, and the result of that attempt is final. After a timeout the
// server is stopped but the error returned, so the next call gets a new server. Other errors, and
// those after the context has ended, are returned without touching the server.
Result<std::string> LiveTranscription::transcribe(Installed const& model, Context const& context, std::string_view wav)
{
    auto const attempt = [&]() -> Result<std::string> {
        auto const endpoint = TRY(whisper_.EnsureRunning(context, model.ID, model.ModelPath, speechEngine));
        return llmserver::TranscribeWAV(context, endpoint.BaseURL, wav);
    };
    auto const text = attempt();
    if (text || context.ended())
        return text;
    bool const died = text.error().is(llmserver::errServerLost);
    bool const hangs = text.error().is(Cause::DeadlineExceeded);
    if (!died && !hangs)
        return text;
    log_("[transcribe] whisper-server {} and is started again: {}", died ? "died" : "hangs", text.error().text());
    whisper_.stop(model.ID); // a dying process may accept connections for a moment
    return died ? attempt() : text;
}

void LiveTranscription::release()
{
    std::lock_guard lock(transcribeMu_);
    // Removes whichever sessions are done. While a continued session and its successor overlap,
    // the server stays warm until both have finished.
    std::erase_if(sessions_, [](auto const& session) { return session->isDone(); });
    if (sessions_.empty())
        whisper_.KeepWarm(0s);
}

Result<std::shared_ptr<transcribeSession>> LiveTranscription::transcribeSessionFor(
    std::string_view id, std::string_view pin) const
{
    std::lock_guard lock(transcribeMu_);
    auto const session = std::ranges::find(sessions_, id, &transcribeSession::id);
    if (session == sessions_.end())
        return fail(errSessionNotFound);
    if (!crypto::equalInConstantTime((*session)->pin(), pin))
        return fail(errPinMismatch);
    // The caller shares ownership, so the session outlives its removal from the list for as long
    // as it is being used.
    return *session;
}

void LiveTranscription::Shutdown()
{
    std::unique_lock lock(transcribeMu_);
    shutDown_ = true;
    // Works on a copy, as the sessions are cancelled without the lock and release may change the
    // list meanwhile.
    auto const running = sessions_;
    lock.unlock();
    for (auto const& session : running)
        session->cancel();
}

} // namespace zelvik::speech
