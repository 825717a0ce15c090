// A connection to the sound server, and the sources it offers.
#pragma once

#include "base/result.h"

#include <pulse/pulseaudio.h>
#include <vector>

namespace zelvik {

// A server that can't be reached is no failure yet: every question is then answered with the reason. One that hangs is
// given up after half a minute.
class PulseConnection {
public:
    explicit PulseConnection(std::string const& server); // empty: the one that the user's other programs use
    PulseConnection(PulseConnection const&) = delete;
    ~PulseConnection();

    struct Source {
        std::string name;
        std::string description; // for people
        pa_sample_spec format;
        pa_channel_map positions;
        bool is_monitor; // records what a sink plays
    };
    Result<std::vector<Source>> sources() { return ask_for_sources(nullptr); }
    Result<Source> source(char const* name);

    // For streams. Whoever calls libpulse or waits holds the lock. Callbacks have it; they come on a thread of their
    // own.
    void lock() { pa_threaded_mainloop_lock(loop_); }
    void unlock() { pa_threaded_mainloop_unlock(loop_); }
    void wait() { pa_threaded_mainloop_wait(loop_); } // until a callback calls wake()
    void wake() { pa_threaded_mainloop_signal(loop_, 0); }
    Result<> finish(pa_operation*); // waits for its callback, which must call wake()

    pa_context* context() const { return context_; }
    Error error() const; // the last one, in the server's words

private:
    Result<> connect(char const* server);
    Result<std::vector<Source>> ask_for_sources(char const* name);

    pa_threaded_mainloop* loop_ = nullptr;
    pa_context* context_ = nullptr;
    Result<> connected_;
};

} // namespace zelvik
