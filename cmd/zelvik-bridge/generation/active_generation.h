// One piece of model work that clients watch live: a chat answer, a code-agent run, a build, a video turn.
#pragma once

#include "base/clock.h"
#include "base/queue.h"
#include "generation/kept_text.h"

#include <functional>
#include <memory>
#include <string>
#include <string_view>

namespace zelvik::generation {

// Frames on their way to one client. The bytes are shared between clients.
using FrameQueue = Queue<std::shared_ptr<std::string const>>;

// What a client missed, and the frames from then on: no frame is in both. Dropping it unsubscribes.
struct Subscription {
    std::string content;   // as KeptText keeps it
    std::string grounding; // the data of the latest grounding_sources frame
    std::string steps;     // the frames of recordStep()
    // Null if the generation has finished; otherwise closed when it does. While it is full, further frames are dropped
    // for this client.
    std::shared_ptr<FrameQueue> frames;

    bool done() const { return !frames; }
};

struct genSnapshot {
    bool Active = false;
    std::string State; // "thinking" until the first text, then "streaming"
    std::string ContentSoFar;
    std::string Model;
    bool Done = false;
};

// 32 random hexadecimal characters; empty if the random source fails.
std::string newClientMsgID();

// Keeps the text, the latest grounding and the steps, but no other frames. Thread-safe; no operation waits for a
// client.
class activeGen {
public:
    using RecordHook = std::function<void(std::string const& frame)>;
    using FinishHook = std::function<void(std::string const& content, Result<> const& outcome)>;

    // Use genRegistry::registerGeneration().
    activeGen(std::string model, std::function<void()> cancel, Clock const&);

    // Takes one whole frame: keeps its text or grounding, calls the record hook and offers it to every subscriber.
    void record(std::string frame);

    // The same for a frame that clients need even if they subscribe later. Only for a few frames of each generation.
    void recordStep(std::string frame);

    // The producer must call this when its work ends, also after a cancellation. Calls the finish hook, then closes the
    // subscribers' queues. Only the first call counts.
    void finish(Result<> const& outcome = {});

    // The hooks run on the thread that calls record() or finish(), with no lock held.
    void bindRuntime(RecordHook, FinishHook);

    Subscription subscribe(std::size_t capacity = 256); // of its queue, in frames
    bool hasSubscribers() const;

    genSnapshot snapshot() const;
    std::string contentString() const;
    bool isDone() const;
    bool isDiscarded() const; // replaced by a newer generation before it finished: its answer must not be saved
    std::string const& idempotencyKey() const { return clientMsgID_; }

private:
    friend class genRegistry;
    void record(std::string frame, bool isStep);
    void markDiscarded();
    void cancel() const;
    bool expired() const;

    std::vector<std::shared_ptr<FrameQueue>> currentSubscribers() const; // with mutex_ held

    std::string const model_;
    std::string const clientMsgID_ = newClientMsgID();
    std::function<void()> const cancel_;
    Clock const& clock_;

    mutable std::mutex mutex_; // guards the fields below
    KeptText content_;
    std::string grounding_;
    std::string steps_;
    std::vector<std::weak_ptr<FrameQueue>> subscribers_;
    std::optional<SteadyTime> finishedAt_;
    bool discarded_ = false;
    std::shared_ptr<RecordHook const> runtimeRecord_;
    FinishHook runtimeFinish_;
};

} // namespace zelvik::generation
