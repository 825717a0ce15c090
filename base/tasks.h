// Named background tasks that their owner can cancel and join.
#pragma once

#include "base/context.h"

#include <memory>
#include <string>
#include <vector>

namespace zelvik {

class Log;

// A handle to one task. Copies refer to the same task; dropping a handle neither cancels nor joins it.
class Task {
public:
    Task() = default;

    explicit operator bool() const { return state_ != nullptr; } // false when the task was not started

    void cancel() const; // cancels this task's context only; never waits

    // Waits until the task has returned and its function is destroyed. Fails when the given context ends first.
    Result<> join(Context const& = Context::background()) const;

private:
    friend class Tasks;
    struct State;
    std::shared_ptr<State> state_;
};

// Every task runs on a thread of its own, with a child of the owner's context that is cancelled when the task returns.
// A task must return soon after its context ends. The owner cancels the context, then joins.
class Tasks {
public:
    Tasks(Context context, Log& log);
    ~Tasks(); // waits for every task, without a timeout

    // After join() nothing is started any more, and the handle is empty.
    Task start(std::string name, std::function<void(Context const&)> work);

    // Waits until every task has returned or the timeout has passed. Returns the names of those that are still running:
    // what they use must then stay alive until the process exits.
    std::vector<std::string> join(Duration timeout);

private:
    struct State;
    Context context_;
    std::shared_ptr<State> state_;
};

} // namespace zelvik
