// The writing end of a turn's event stream, for every adapter. It numbers events, gives them ids, drops invalid ones,
// and lets nothing follow the turn's terminal status.
#pragma once

#include "lib/airuntimeprotocol/event_stream.h"
#include "lib/airuntimeprotocol/execution_request.h"

#include <mutex>

namespace zelvik::airuntime {

// "<stem>-<16 random hexadecimal digits>-". The ledger answers a known event id with the old event, so an adapter whose
// ids don't derive from the request id, or that can resume a turn, takes a new prefix at every Start and Resume.
Result<std::string> randomEventIdPrefix(std::string_view stem);

// Safe from every thread. No lock is held while a sender waits, so a stalled reader never blocks finish() or close().
class Emitter {
public:
    // An event's id is the prefix followed by its sequence number.
    Emitter(airuntimeprotocol::ExecutionRequest const&, std::string eventIdPrefix, Clock const&);
    ~Emitter() { close(); }

    // The reading end; call it once. Until then nobody can read, so the queue has no limit.
    airuntimeprotocol::EventStream takeStream(std::size_t capacity);

    // Waits for room, then queues the event; a non-blank eventId replaces the generated one. Returns false when the
    // event was dropped: it is invalid, the turn is over, the reader has left, or the context ended while the queue was
    // full. A dropped event still uses its sequence number. A terminal "status.changed" counts as finish().
    bool emit(Context const&, std::string kind, airuntimeprotocol::EventData, std::string eventId = {});

    // Whether emit() would wait. For an adapter whose one thread serves several turns.
    bool full() const { return queue_->full(); }

    // Ends the turn with a terminal status, or with an error event and a terminal status. Only the first call has an
    // effect. They never wait: these last events are queued even when the queue is full.
    void finish(std::string status);
    void finishWithError(std::string code, std::string message, std::string status = "failed");

    // Ends the stream after the queued events. Without a terminal status, the reader takes the turn as cut off.
    void close() { queue_->close(); }

private:
    bool append(std::string kind, airuntimeprotocol::EventData, std::string eventId = {}); // needs mutex_

    std::string const conversationId_;
    std::string const segmentId_;
    std::vector<std::string> const workspaceRoots_;
    std::string const eventIdPrefix_;
    Clock const& clock_;
    std::shared_ptr<airuntimeprotocol::EventQueue> const queue_;

    std::mutex mutex_; // guards what follows, and keeps the queue in sequence order
    std::uint64_t sequence_ = 0;
    bool finished_ = false;
};

} // namespace zelvik::airuntime
