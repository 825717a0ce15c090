// A child process and its pipes.
#pragma once

#include "platform/child_process.h"
#include "platform/linux/descriptor.h"
#include "platform/linux/guarded_child.h"

#include <mutex>

namespace zelvik {

// Owns our ends of the pipes and reaps the process.
class Process {
public:
    Process() = default;
    Process(Process const&) = delete;
    ~Process(); // kills and reaps the process if it still runs

    enum class Input { Piped, None };
    Result<> start(Command const&, Input);

    // After this call the caller writes and closes standard input instead of serve().
    Descriptor takeInput() { return std::move(input_); }

    // Reads and writes the pipes until the process has exited and they are closed, then reaps it. Ends it when the
    // context ends; without killDescendants it gets SIGTERM first.
    using Bytes = std::function<void(std::string_view)>;
    Exit serve(Context const&, std::string_view input, Bytes const& onOutput, Bytes const& onErrors);

    int id() const;                                        // 0 once it is reaped
    int exitDescriptor() const { return ended_.number(); } // readable once the process has exited

    void signal(int number); // to the whole group
    bool wasSignalled() const;

private:
    Exit reap();

    Descriptor ended_;
    Descriptor input_;
    Descriptor output_;
    Descriptor errors_;

    bool killDescendants_ = false;
    GuardedChild guarded_; // used if killDescendants_ is set

    mutable std::mutex mutex_; // guards the fields below
    int id_ = 0;
    bool signalled_ = false;
};

} // namespace zelvik
