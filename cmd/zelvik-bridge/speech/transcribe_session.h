// A live transcription. Audio arrives on one or more channels and is cut into segments; a worker transcribes them one
// at a time, the oldest first, and publishes events. When it is behind, it takes those of one channel together. Silent
// segments have events too, but aren't transcribed.
#pragma once

#include "base/json.h"
#include "base/queue.h"
#include "base/tasks.h"
#include "speech/segmenter.h"

namespace zelvik::speech {

struct transcribeEvent {
    std::string Type; // "status", "segment" or "done"
    std::string Channel;
    std::int64_t StartMs = 0;
    std::int64_t EndMs = 0;
    std::string Text;
    std::string State; // of a status: "ready", "transcribing", "segment-error", "overrun" or "expiring"

    static constexpr auto fields = json::fields(json::field("Type", &transcribeEvent::Type),
        json::optional("Channel", &transcribeEvent::Channel), json::field("StartMs", &transcribeEvent::StartMs),
        json::field("EndMs", &transcribeEvent::EndMs), json::optional("Text", &transcribeEvent::Text),
        json::optional("State", &transcribeEvent::State));
};

using Transcribe = std::function<Result<std::string>(Context const&, std::string_view wav)>;

// Thread-safe. It finishes when ingest has ended and every segment is transcribed. Ingest ends by itself after two
// minutes if no ingest socket has attached, and after four hours. The status "expiring" announces that ten minutes
// before.
class transcribeSession {
public:
    struct Options {
        std::vector<std::string> channels;
        Transcribe transcribe;
        std::function<void()> onFinished; // optional; called once by the worker, after the last event
    };

    // Every event is in exactly one of the two, except that a full live queue drops events.
    struct Subscription {
        std::vector<transcribeEvent> past;
        std::shared_ptr<Queue<transcribeEvent>> live; // closed when the session finishes; release it to unsubscribe
    };

    static Result<std::shared_ptr<transcribeSession>> newTranscribeSession(Options, Tasks&, Log&, Clock&);

    std::string const& id() const { return id_; }
    std::string const& pin() const { return pin_; }

    // Never waits. When more than 60 s of a channel are waiting for the worker, its oldest segments are dropped.
    Result<> ingest(std::size_t channelIndex, std::span<std::int16_t const>);
    void markIngestAttached();
    void endIngest();

    Subscription subscribe();
    bool isDone() const;

    // Whether audio still arrives or somebody reads the events. A new session has 30 s for the first of them to
    // connect. One that isn't in use may be cancelled.
    bool isInUse() const;

    // Finishes the session without transcribing what is left, and waits until onFinished has returned.
    void cancel();

private:
    struct transcribeChannelState {
        std::string name;
        segmenter seg;
        std::size_t pendingSamples = 0; // without silent segments
    };

    struct Job {
        std::size_t channel;
        audioSegment segment;
        bool isSilent;
        SteadyTime cutAt;
    };
    using Jobs = std::deque<Job>;

    transcribeSession(std::string id, std::string pin, Options, Log&, Clock&);

    void run(Context const&);
    std::optional<Job> nextJob(Context const&);
    void transcribe(Context const&, Job const&);
    void finish();
    void reapIfNeverAttached();
    void announceExpiry();
    Result<> enforceTimeLimits(Context const&);

    // These require mutex_.
    bool endIngestLocked();
    void enqueue(std::size_t channel, audioSegment);
    Job take(Jobs::iterator);
    void joinWaiting(Job&);
    void setState(std::string_view);
    void emit(transcribeEvent const&);

    std::string const id_;
    std::string const pin_;
    Options const options_;
    Log& log_;
    Clock& clock_;
    SteadyTime const startedAt_ = clock_.steadyNow();
    Task timer_;
    Task worker_;
    Queue<bool> work_ { 1 }; // wakes the worker

    mutable std::mutex mutex_; // guards the fields below; held while events are offered, which keeps them in order
    std::vector<transcribeChannelState> channels_;
    Jobs pending_; // of all channels, in the order in which they were cut
    std::vector<transcribeEvent> events_;
    std::vector<std::weak_ptr<Queue<transcribeEvent>>> subscribers_;
    std::string_view state_;
    bool ingestSeen_ = false;
    bool subscriberSeen_ = false;
    bool ingestDone_ = false;
    bool done_ = false;
};

} // namespace zelvik::speech
