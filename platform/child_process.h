// Programs that this one starts. Never through a shell; without our descriptors, signal mask or terminal; each in a
// process group of its own, which is ended whole.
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
    std::string program; // a name is looked up in PATH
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
    std::string out;  // standard output
    std::string err;  // standard error
    bool cut = false; // more came than was kept
};

// Runs a program to its end and keeps what it wrote, up to the given number of bytes each way. A program that can't be
// started is an error (Cause::NotFound when there is none); one that fails is not. The end of the context kills the
// process group. A grandchild that holds the pipes open holds nobody up: 2 s after the program's end its output is
// taken as it is.
Result<Output> run(Context const&, Command const&, std::size_t outputLimit = 16 << 20);

// A program that runs beside this one.
class ChildProcess {
public:
    // Called from a reading thread for each line, without its line break, as soon as it is complete; a line beyond
    // 1 MiB is skipped. Both are optional: what nobody reads is drained.
    struct Listeners {
        std::function<void(std::string_view)> onOutputLine;
        std::function<void(std::string_view)> onErrorLine;
        std::function<void(Exit)> onExit; // once, after the last line; not for a process that release() let go
    };

    static Result<std::unique_ptr<ChildProcess>> start(Command const&, Listeners);

    // Ends the process group and waits until everything is reaped and every listener has returned.
    ~ChildProcess();

    int id() const;
    Result<> write(std::string_view); // to its standard input
    void closeInput();

    void terminate(); // asks: SIGTERM to the group
    void kill();      // doesn't: SIGKILL to the group

    // Waits for its end; fails with the context's cause when that ends first. The process then runs on.
    Result<Exit> wait(Context const&);

private:
    struct State;
    explicit ChildProcess(std::shared_ptr<State>);
    std::shared_ptr<State> state_;
};

// Ends a process that need not be our child, with all its descendants. True when it is gone.
bool killProcessTree(int processId);

} // namespace zelvik
