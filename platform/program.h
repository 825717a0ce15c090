// The running program's own edges: its signals, its standard input, its way out.
#pragma once

#include "base/context.h"

#include <functional>
#include <string>

namespace zelvik {

// Calls the function on a thread of its own for the first SIGINT or SIGTERM; later ones are dropped. Must be made
// while the program has no thread that was started without it, or the signals may reach that one: every thread started
// afterwards has them blocked. Child processes start with a clean mask all the same.
class TerminationWatch {
public:
    explicit TerminationWatch(std::function<void()> onFirstSignal);
    ~TerminationWatch();

private:
    struct State;
    std::unique_ptr<State> state_;
};

// A program that writes to a closed connection gets an error, not a signal. Called first thing in main.
void ignoreBrokenPipes();

// Lines from a descriptor, usually standard input (0). A wait ends with the context.
class LineReader {
public:
    explicit LineReader(int descriptor);

    // A line with its line feed, of any length. At the end of input: Cause::Closed, and an unterminated last line is
    // dropped.
    Result<std::string> next(Context const&);

private:
    int descriptor_;
    std::string buffer_;
    std::size_t searched_ = 0; // how much of the buffer holds no line feed
};

// Writes everything, or fails.
Result<> writeAll(int descriptor, std::string_view bytes);

// Leaves at once, without running global destructors under threads that still live.
[[noreturn]] void leave(int status);

} // namespace zelvik
