/*
 * Gathers the output of one generation and fans its frames out to the clients watching it.
 * record() changes the kept state and copies the subscriber list under one lock, then calls the
 * hook and fills the queues with the lock released. subscribe() copies that state and adds its
 * queue under the same lock, so a frame lands either in the copy or in the queue. finish() sets
 * the finishing time, which ends subscriptions and from which expired() counts.
 */
#include "generation/active_generation.h"

#include "base/crypto.h"
#include "generation/frames.h"
#include "lib/airuntimeprotocol/event_envelope.h"

namespace zelvik::generation {

using namespace std::chrono_literals;

namespace {

constexpr auto retention = 60s;

struct FrameText {
    std::string text;
    bool wholeMessage = false; // repeats the deltas before it, if there were any
};

FrameText textOf(std::string_view frame)
{
    namespace EventKind = airuntimeprotocol::EventKind;
    if (auto text = parseDeltaContent(frame); !text.empty())
        return { std::move(text) };
    // The envelope is parsed only if the frame has no delta content. Other kinds of frame give an
    // empty text, which adds nothing to the kept content.
    auto envelope = parseCanonicalRuntimeFrame(frame);
    if (!envelope || (envelope->Kind != EventKind::messageDelta && envelope->Kind != EventKind::messageCompleted))
        return {};
    return { std::move(envelope->Data.Text), envelope->Kind == EventKind::messageCompleted };
}

} // namespace

std::string newClientMsgID()
{
    return crypto::randomHex(16).value_or("");
}

activeGen::activeGen(std::string model, std::function<void()> cancel, Clock const& clock)
    : model_(std::move(model))
    , cancel_(std::move(cancel))
    , clock_(clock)
{
}

void activeGen::record(std::string frame)
{
    record(std::move(frame), false);
}

void activeGen::recordStep(std::string frame)
{
    record(std::move(frame), true);
}

void activeGen::record(std::string frame, bool isStep)
{
    auto const [text, wholeMessage] = textOf(frame);
    auto grounding = parseSSEEventPayload(frame, groundingEvent);

    std::unique_lock lock(mutex_);
    // After the deltas "Hel" and "lo", a completed message "Hello" is skipped, or the content
    // would become "HelloHello". If no delta came before it, it's the only source of the text and
    // is added.
    if (!wholeMessage || content_.empty())
        content_.add(text);
    if (!grounding.empty())
        grounding_ = std::move(grounding);
    if (isStep)
        steps_ += frame;
    // These are owning pointers, so a queue stays valid for the pushes below even if its client
    // leaves after the unlock.
    auto const subscribers = currentSubscribers();
    // Copying the pointer keeps this hook alive while it runs, even if bindRuntime() replaces it
    // meanwhile.
    auto const hook = runtimeRecord_;
    lock.unlock();

    if (hook && *hook)
        (*hook)(frame);
    if (subscribers.empty())
        return;
    // The frame is moved only now because the hook above still reads it.
    auto const shared = std::make_shared<std::string const>(std::move(frame));
    for (auto const& queue : subscribers)
        queue->tryPush(shared);
}

void activeGen::finish(Result<> const& outcome)
{
    std::unique_lock lock(mutex_);
    if (finishedAt_)
        return;
    finishedAt_ = clock_.steadyNow();
    auto const subscribers = currentSubscribers();
    subscribers_.clear();
    auto const hook = std::exchange(runtimeFinish_, nullptr);
    auto const content = hook ? content_.text() : std::string();
    lock.unlock();

    // The hook runs before the queues close, so a client that sees its stream end knows that the
    // hook has returned.
    if (hook)
        hook(content, outcome);
    for (auto const& queue : subscribers)
        queue->close();
}

// Call this before finish(): a finish hook bound afterwards isn't called, because finish() then
// returns early.
void activeGen::bindRuntime(RecordHook record, FinishHook finish)
{
    std::lock_guard lock(mutex_);
    runtimeRecord_ = std::make_shared<RecordHook const>(std::move(record));
    runtimeFinish_ = std::move(finish);
}

Subscription activeGen::subscribe(std::size_t capacity)
{
    std::lock_guard lock(mutex_);
    Subscription subscription { content_.text(), grounding_, steps_, nullptr };
    if (!finishedAt_) {
        subscription.frames = std::make_shared<FrameQueue>(capacity);
        // A client unsubscribes by dropping its queue, which leaves an expired entry here until
        // the next subscribe() or finish().
        std::erase_if(subscribers_, [](auto const& subscriber) { return subscriber.expired(); });
        subscribers_.push_back(subscription.frames);
    }
    return subscription;
}

bool activeGen::hasSubscribers() const
{
    std::lock_guard lock(mutex_);
    return std::ranges::any_of(subscribers_, [](auto const& subscriber) { return !subscriber.expired(); });
}

std::vector<std::shared_ptr<FrameQueue>> activeGen::currentSubscribers() const
{
    std::vector<std::shared_ptr<FrameQueue>> queues;
    queues.reserve(subscribers_.size());
    for (auto const& subscriber : subscribers_) {
        if (auto queue = subscriber.lock())
            queues.push_back(std::move(queue));
    }
    return queues;
}

genSnapshot activeGen::snapshot() const
{
    std::lock_guard lock(mutex_);
    return { .Active = !finishedAt_,
        .State = content_.empty() ? "thinking" : "streaming",
        .ContentSoFar = content_.text(),
        .Model = model_,
        .Done = finishedAt_.has_value() };
}

std::string activeGen::contentString() const
{
    std::lock_guard lock(mutex_);
    return content_.text();
}

bool activeGen::isDone() const
{
    std::lock_guard lock(mutex_);
    return finishedAt_.has_value();
}

bool activeGen::isDiscarded() const
{
    std::lock_guard lock(mutex_);
    return discarded_;
}

void activeGen::markDiscarded()
{
    std::lock_guard lock(mutex_);
    discarded_ = true;
}

// Takes no lock, so the callback may call methods of this object, such as finish().
void activeGen::cancel() const
{
    if (cancel_)
        cancel_();
}

bool activeGen::expired() const
{
    std::lock_guard lock(mutex_);
    // An unfinished generation doesn't expire, and one that finished exactly 60 s ago is still
    // kept.
    return finishedAt_ && clock_.steadyNow() - *finishedAt_ > retention;
}

} // namespace zelvik::generation
