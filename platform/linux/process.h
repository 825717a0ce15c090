// A program that we started, as the system knows it.
#pragma once

#include "platform/child_process.h"
#include "platform/linux/descriptor.h"

#include <mutex>

namespace zelvik {

// Holds our ends of its pipes, and the duty to reap it.
class Process {
public:
    Process() = default;
    Process(Process const&) = delete;
    ~Process(); // kills and reaps what still runs

    enum class Input { Piped, None };
    Result<> start(Command const&, Input);

    // Whoever takes the writing end of its standard input writes and closes it; else serve() does.
    Descriptor takeInput() { return std::move(input_); }

    // Serves the pipes until the process has ended and they are closed, and reaps it. The end of the context kills it.
    using Bytes = std::function<void(std::string_view)>;
    Exit serve(Context const&, std::string_view input, Bytes const& onOutput, Bytes const& onErrors);

    int id() const;                                  // 0 once it is reaped
    int endWatch() const { return ended_.number(); } // a descriptor that is readable once it has ended

    void signal(int number); // to the whole group
    bool wasSignalled() const;

private:
    Exit reap();

    Descriptor ended_;
    Descriptor input_;
    Descriptor output_;
    Descriptor errors_;

    mutable std::mutex mutex_; // guards what follows
    int id_ = 0;
    bool signalled_ = false;
};

} // namespace zelvik
