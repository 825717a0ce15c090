// A connection to a PulseAudio server.
#pragma once

#include "base/result.h"

#include <pulse/pulseaudio.h>
#include <vector>

namespace zelvik {

// If connecting fails, every later request returns that error. Requests to a hung server time out after 30 s.
class PulseConnection {
public:
    explicit PulseConnection(std::string const& server); // empty: the user's default server
    PulseConnection(PulseConnection const&) = delete;
    ~PulseConnection();

    struct Source {
        std::string name;
        std::string description; // the display name
        pa_sample_spec format;
        pa_channel_map positions;
        bool is_monitor; // records what a sink plays
    };
    Result<std::vector<Source>> sources() { return query_sources(nullptr); }
    Result<Source> source(char const* name);

    // For streams. Hold the lock to call libpulse or wait(). Callbacks run on libpulse's thread with the lock held.
    void lock() { pa_threaded_mainloop_lock(loop_); }
    void unlock() { pa_threaded_mainloop_unlock(loop_); }
    void wait() { pa_threaded_mainloop_wait(loop_); } // until a callback calls wake()
    void wake() { pa_threaded_mainloop_signal(loop_, 0); }
    Result<> finish(pa_operation*); // waits for its callback, which must call wake()

    pa_context* context() const { return context_; }
    Error error() const; // libpulse's last error

private:
    Result<> connect(char const* server);
    Result<std::vector<Source>> query_sources(char const* name);

    pa_threaded_mainloop* loop_ = nullptr;
    pa_context* context_ = nullptr;
    Result<> connected_;
};

} // namespace zelvik
