// A child process that exchanges JSON objects over its standard streams: we write one a line, it writes a stream of
// them. Coding tools that serve all their sessions from one process are driven this way.
#pragma once

#include "platform/child_process.h"

namespace zelvik::airuntime {

class JSONProcess {
public:
    // Called from one thread, one at a time, possibly before start() has returned.
    struct Listeners {
        std::function<Result<>(std::string_view text)> onObject; // a failure ends the output like rubbish does
        std::function<void()>
            onEnd; // once, after the last object: the process ended, or wrote something else than JSON
        std::function<void(std::string_view line)> onLogLine; // of standard error; optional
    };

    static Result<std::unique_ptr<JSONProcess>> start(Command const&, Listeners);

    // Like kill(), and waits until every listener has returned.
    ~JSONProcess();

    // Kills the process with everything it has started, and waits for its exit. A listener that can wait must be
    // released before.
    void kill();

    // Whether it runs commands in the background, which kill() would end too.
    bool runsCommands() const;

    // Concurrent writes are not interleaved. Blocks while the process doesn't read.
    Result<> write(std::string object);

private:
    struct State;
    JSONProcess(std::unique_ptr<State>);
    std::unique_ptr<State> state_;
};

} // namespace zelvik::airuntime
