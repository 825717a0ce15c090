// The reading end of a turn's events.
#pragma once

#include "base/queue.h"
#include "lib/airuntimeprotocol/event_envelope.h"

#include <memory>

namespace zelvik::airuntimeprotocol {

using EventQueue = Queue<EventEnvelope>;

// The queue is bounded, so a slow reader slows the adapter down. The adapter closes it when the turn has ended. A
// reader that leaves earlier closes it too, with close() or by destroying the stream: the adapter's waiting and later
// sends then return at once. That alone doesn't stop the turn; ending its context or Adapter::Stop does.
class EventStream {
public:
    explicit EventStream(std::shared_ptr<EventQueue> queue)
        : queue_(std::move(queue))
    {
    }
    EventStream(EventStream&&) = default;
    EventStream& operator=(EventStream&& other) noexcept
    {
        close();
        queue_ = std::move(other.queue_);
        return *this;
    }
    ~EventStream() { close(); }

    // Waits for the next event. Fails with Cause::Closed after the last one, or with the context's error when the
    // context ends while no event is queued.
    Result<EventEnvelope> next(Context const& context) { return queue_->pop(context); }

    // The same, but also returns a value of the other queue as soon as there is one.
    template <class Other>
    Result<std::variant<EventEnvelope, Other>> next(Context const& context, Queue<Other>& other)
    {
        return queue_->popEither(context, other);
    }

    // Removes the events that are queued now. Never waits.
    std::deque<EventEnvelope> takeQueued() { return queue_->drain(); }

    void close()
    {
        if (queue_)
            queue_->close();
    }

private:
    std::shared_ptr<EventQueue> queue_; // null only after a move
};

} // namespace zelvik::airuntimeprotocol
