// The reading end of a turn's events.
#pragma once

#include "base/queue.h"
#include "lib/airuntimeprotocol/event_envelope.h"

#include <functional>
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
        filter_ = std::move(other.filter_);
        return *this;
    }
    ~EventStream() { close(); }

    // Waits for the next event. Fails with Cause::Closed after the last one, or with the context's error when the
    // context ends while no event is queued.
    Result<EventEnvelope> next(Context const& context)
    {
        for (;;) {
            auto event = queue_->pop(context);
            if (!event || isForReader(*event))
                return event;
        }
    }

    // The same, but also returns a value of the other queue as soon as there is one.
    template <class Other>
    Result<std::variant<EventEnvelope, Other>> next(Context const& context, Queue<Other>& other)
    {
        for (;;) {
            auto next = queue_->popEither(context, other);
            auto const* const event = next ? std::get_if<EventEnvelope>(&*next) : nullptr;
            if (!event || isForReader(*event))
                return next;
        }
    }

    // Removes the events that are queued now. Never waits.
    std::deque<EventEnvelope> takeQueued()
    {
        auto events = queue_->drain();
        std::erase_if(events, [this](EventEnvelope const& event) { return !isForReader(event); });
        return events;
    }

    // The reader gets only the events for which the function returns true. It is called on the reader's thread, once
    // for each event and in their order.
    void setFilter(std::function<bool(EventEnvelope const&)> filter) { filter_ = std::move(filter); }

    void close()
    {
        if (queue_)
            queue_->close();
    }

private:
    bool isForReader(EventEnvelope const& event) const { return !filter_ || filter_(event); }

    std::shared_ptr<EventQueue> queue_;                // null only after a move
    std::function<bool(EventEnvelope const&)> filter_; // may be empty
};

} // namespace zelvik::airuntimeprotocol
