// Child processes. They are started without a shell and inherit no descriptors, signal mask or terminal. Each has a
// session and process group of its own, and signals go to the whole group. exitNow() kills the children that are still
// running, except those from startDetached().
#pragma once

#include "base/context.h"
#include "platform/files.h"

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik {

struct Command {
    std::string program; // a bare name is looked up in the child's PATH
    std::vector<std::string> arguments;
    std::vector<std::string> environment; // "NAME=value", added to ours; the last entry for a name wins
    Path folder;                          // working directory; empty means ours
    std::string input;                    // written to standard input, which is then closed
    bool inheritEnvironment = true;       // if false, the child gets only the entries of `environment`
    // When the program ends or is killed, kill its descendants too, whatever their process group. Otherwise they keep
    // running after an exit, and SIGKILL reaches the program's own group only.
    bool killDescendants = false;
    // When the computer runs out of memory, the system ends this program as early as a browser's tabs.
    bool endsEarly = false;
};

struct Exit {
    int status = 0; // the exit status; 128 + n after signal n
    int signal = 0; // the signal that ended it, or 0
    bool succeeded() const { return status == 0; }
};

struct Output {
    Exit exit;
    std::string out;        // standard output
    std::string err;        // standard error
    bool truncated = false; // the output exceeded the limit
};

// Runs a program until it exits and returns its output, up to the given number of bytes per stream. Failing to start is
// an error (Cause::NotFound if the program is missing); a non-zero exit status is not. When the context ends, the group
// gets SIGTERM, and 2 s later or with killDescendants SIGKILL. Grandchildren can keep the pipes open for 2 s at most.
Result<Output> run(Context const&, Command const&, std::size_t outputLimit = 16 << 20);

inline constexpr ErrorKind errOutputLineTooLong { "skipped a line of more than 1 MiB on standard output" };
inline constexpr ErrorKind errErrorLineTooLong { "skipped a line of more than 1 MiB on standard error" };
inline constexpr ErrorKind errListenerThrew { "a listener threw an exception" };

// A program that runs in the background.
class ChildProcess {
public:
    // Called from one thread, one at a time, possibly before start() has returned. A line is delivered as soon as it is
    // complete, without its line break; one over 1 MiB is skipped. However slow the listeners are, they get everything
    // the child wrote. All are optional: output without a listener is discarded. A listener may destroy the
    // ChildProcess; no listener is called after that.
    struct Listeners {
        std::function<void(std::string_view)> onOutputLine;
        std::function<void(std::string_view)> onOutputBytes; // standard output unchanged, in the pieces that are read
        std::function<void(std::string_view)> onErrorLine;
        std::function<void(std::string_view)> onErrorBytes; // standard error unchanged, in the pieces that are read
        std::function<void(Exit)> onExit;                   // once, after the last output
        // One of the three error kinds above. The child keeps running and later output is still delivered. Without this
        // listener the error is written to our own standard error.
        std::function<void(Error const&)> onFailure;
    };

    static Result<std::unique_ptr<ChildProcess>> start(Command const&, Listeners);

    // Kills the process group and waits until the child is reaped and every listener has returned. If the child had
    // already exited by itself, the processes it left behind keep running.
    ~ChildProcess();

    int id() const; // 0 after it has exited, as the id may have been reused

    // Writes to standard input; concurrent writes are not interleaved. Blocks while the child doesn't read. Fails with
    // Cause::Closed if the child has exited, the input is closed, or Command::input was given.
    Result<> write(std::string_view);
    void closeInput(); // some programs wait for the end of their input

    void terminate(); // SIGTERM to the group; once the child has exited, the rest of the group is killed
    void kill();      // SIGKILL to the group

    // Waits for the exit and the last output. If the context ends first, fails with its error and leaves the child
    // running.
    Result<Exit> wait(Context const&);

private:
    struct State;
    explicit ChildProcess(std::shared_ptr<State>);
    std::shared_ptr<State> state_;
};

// Starts a program that may outlive this one, with its standard streams on /dev/null. Returns its process id.
Result<int> startDetached(Command const&);

// Kills a process, which need not be our child, and all its descendants. Returns true when it is gone.
bool killProcessTree(int processId);

struct ProcessInfo {
    int id = 0;
    int parent = 0; // init or a subreaper if the original parent has exited
    Path program;   // its executable
};

// The current user's processes, including this one.
std::vector<ProcessInfo> ownProcesses();

// An environment variable at the start of the process; empty if it was unset or can't be read.
std::string environmentOf(int processId, std::string_view name);

// A process's command line, program name first; empty if it can't be read.
std::vector<std::string> argumentsOf(int processId);

} // namespace zelvik
