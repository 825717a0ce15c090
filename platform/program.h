// The current process: signals, standard streams and exit.
#pragma once

#include "base/context.h"

#include <functional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

namespace zelvik {

// Call these first in main(). If the program was started with closed standard streams, this opens /dev/null in their
// place. Otherwise the next files opened would get descriptors 0 to 2 and receive the log output.
void openStandardStreams();
// Makes a write to a closed connection return an error instead of raising SIGPIPE.
void ignoreBrokenPipes();

// Returns the command line, and overwrites all but the program's name where other users of the computer can read it for
// as long as the process runs. Call it at the start of main() if an argument can be secret.
std::vector<std::string> takeArguments(int count, char** arguments);

// Makes the allocator return large blocks to the system as soon as they are freed.
void releaseLargeAllocations();

// Returns the memory that is free now to the system, also in small blocks. Call it after work that has used much.
void releaseFreeMemory();

// Calls the function on a separate thread at the first SIGINT, SIGTERM or SIGHUP. Later signals are ignored, also after
// the watch is destroyed. Only one watch may exist at a time.
class TerminationWatch {
public:
    explicit TerminationWatch(std::function<void()> onFirstSignal);
    ~TerminationWatch();

private:
    std::jthread thread_;
};

// Reads lines from a descriptor, usually standard input (0). A wait returns when the context ends.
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
    std::size_t begin_ = 0;    // the bytes before it have been returned
    std::size_t searched_ = 0; // there is no line feed between begin_ and here
};

// Waits until the writing end of a pipe or socket is closed, even if unread input remains. Reads nothing. Fails when
// the context ends first.
Result<> waitForHangup(Context const&, int descriptor);

// Writes all bytes or fails, with Cause::Closed if the reader is gone. The context only limits waiting: what fits
// without blocking is written even after it has ended.
Result<> writeAll(int descriptor, std::string_view bytes, Context const& = Context::background());

// Kills the child processes that are still running (except detached ones) with their descendants, and exits without
// running global destructors, because other threads may still use the globals. The buffers of stdio and iostreams are
// not flushed, as that could block forever. writeAll() buffers nothing.
[[noreturn]] void exitNow(int status);

} // namespace zelvik
