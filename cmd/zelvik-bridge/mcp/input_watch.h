// Cancels a call that keeps running after the client has closed the server's input, for example because it crashed.
#pragma once

#include "base/clock.h"
#include "base/tasks.h"

#include <atomic>

namespace zelvik::mcp {

// A closed input alone cancels nothing: a script may pipe in its requests and then wait for the responses. A call is
// cancelled when it has run for five to ten seconds with the input closed.
class InputWatch {
public:
    InputWatch(Context const& parent, int input, Clock&, Log&);
    ~InputWatch() { calls_.cancel(); }

    Context const& context() const { return calls_.context(); } // for the calls

    void beginCall() { ++edges_; }
    void endCall() { ++edges_; }

private:
    Cancellation calls_;
    std::atomic<std::uint64_t> edges_ = 0; // odd while a call runs
    Tasks watcher_;
};

} // namespace zelvik::mcp
