// The running program's own edges: its signals, its standard input, its way out.
#pragma once

#include "base/context.h"

#include <functional>
#include <string>
#include <string_view>
#include <thread>

namespace zelvik {

// The first things in main.
//
// A program may be started with its standard streams closed. The next files it opens would take their numbers, and its
// log lines would end up in them.
void openStandardStreams();
// A write to a closed connection gives an error, not a signal.
void ignoreBrokenPipes();

// Gives the memory of large requests back to the system as soon as they are done with.
void releaseLargeAllocations();

// Calls the function on a thread of its own when the program is first asked to end: SIGINT, SIGTERM, or SIGHUP when its
// terminal is closed. Later signals are dropped. Once a watch was made, they no longer end the program, also when the
// watch is gone. One at a time.
class TerminationWatch {
public:
    explicit TerminationWatch(std::function<void()> onFirstSignal);
    ~TerminationWatch();

private:
    std::jthread thread_;
};

// Lines from a descriptor, usually standard input (0). A wait ends with the context.
class LineReader {
public:
    explicit LineReader(int descriptor);

    // A line with its line feed, of any length. At the end of input: Cause::Closed, and an unterminated last line is
    // dropped.
    Result<std::string> next(Context const&);

private:
    std::string takeLine(std::size_t end);

    int descriptor_;
    std::string buffer_;
    std::size_t begin_ = 0;    // what stands before it was handed out
    std::size_t searched_ = 0; // no line feed stands between begin_ and here
};

// Writes everything, or fails; with Cause::Closed when nobody reads any more. A context limits the wait for a reader
// that takes nothing; what it has room for is written even when the context has ended.
Result<> writeAll(int descriptor, std::string_view bytes, Context const& = Context::background());

// Kills the child processes that are still running (except detached ones) with their descendants, and exits without
// running global destructors, because other threads may still use the globals. The buffers of stdio and iostreams are
// not flushed, as that could block forever. writeAll() buffers nothing.
[[noreturn]] void exitNow(int status);

} // namespace zelvik
