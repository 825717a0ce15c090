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
    std::string program; // a name is looked up in the PATH that the child gets
    std::vector<std::string> arguments;
    std::vector<std::string> environment; // "NAME=value", on top of ours; the last entry of a name wins
    Path folder;                          // working folder; empty means ours
    std::string input;                    // given to standard input, which is then closed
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
    bool truncated = false; // more came than was kept
};

// Runs a program to its end and keeps what it wrote, up to the given number of bytes each way. A program that can't be
// started is an error (Cause::NotFound when there is none); one that fails is not. The end of the context kills the
// process group. A grandchild that holds the pipes open holds nobody up: 2 s after the program's end its output is
// taken as it is.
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
        std::function<void(std::string_view)> onErrorLine;
        std::function<void(std::string_view)> onErrorBytes; // standard error unchanged, in the pieces that are read
        std::function<void(Exit)> onExit;                   // once, after the last output
        // One of the three error kinds above. The child keeps running and later output is still delivered. Without this
        // listener the error is written to our own standard error.
        std::function<void(Error const&)> onFailure;
    };

    static Result<std::unique_ptr<ChildProcess>> start(Command const&, Listeners);

    // Kills the process group and waits until everything is reaped and every listener has returned. What a program
    // that ended by itself left running runs on.
    ~ChildProcess();

    int id() const; // 0 once it has ended: the number may be another's by then

    // To its standard input, whole, also when several threads write. Waits while the child doesn't read; fails with
    // Cause::Closed when it has ended or the input was closed or came with the command.
    Result<> write(std::string_view);
    void closeInput(); // some programs do nothing before it

    void terminate(); // asks: SIGTERM to the group. What is left of the group when the program has ended is killed.
    void kill();      // doesn't: SIGKILL to the group

    // Waits for its end and its last line; fails with the context's cause when that ends first. The process then runs
    // on.
    Result<Exit> wait(Context const&);

private:
    struct State;
    explicit ChildProcess(std::shared_ptr<State>);
    std::shared_ptr<State> state_;
};

// Starts a program that outlives this one, with nothing to read and nowhere to write to. Gives its process id.
Result<int> startDetached(Command const&);

// Ends a process that need not be our child, with all its descendants. True when it is gone.
bool killProcessTree(int processId);

struct ProcessInfo {
    int id = 0;
    int parent = 0; // 1, or another caretaker, when its own parent has ended
    Path program;   // the file that it runs
};

// The processes of the user that we run as, ourselves included.
std::vector<ProcessInfo> ownProcesses();

// A variable as it was when the process started; empty when it wasn't set or can't be read.
std::string environmentOf(int processId, std::string_view name);

// What a process was started with, the program's name first; nothing when that can't be read.
std::vector<std::string> argumentsOf(int processId);

} // namespace zelvik
