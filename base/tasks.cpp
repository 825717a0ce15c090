/*
 * Runs each piece of work on a detached thread and keeps its name in a list that the threads share
 * with their owner. A finished thread reports twice: closing its queue wakes those that wait for
 * this one task, and erasing its name under the mutex wakes those that wait for all. Setting
 * closed under the same mutex makes start() refuse more work, so the list can only shrink while
 * the owner waits.
 */
#include "base/tasks.h"

#include "base/log.h"
#include "base/queue.h"

#include <condition_variable>
#include <list>
#include <mutex>
#include <thread>

namespace zelvik {

struct Task::State {
    explicit State(Context const& parent)
        : cancellation(parent)
    {
    }

    Cancellation cancellation;
    Queue<bool> finished { 0 }; // never holds a value; closed when the task has returned
};

void Task::cancel() const
{
    if (state_)
        state_->cancellation.cancel();
}

Result<> Task::join(Context const& context) const
{
    if (!state_)
        return {};
    // No value is ever pushed, so pop() ends with an error: Closed means that the task is done,
    // and any other cause goes to the caller.
    auto const end = state_->finished.pop(context).error();
    return end.is(Cause::Closed) ? Result<>() : fail(end);
}

// Shared with the threads, because a task may outlive a join() that timed out.
struct Tasks::State {
    explicit State(Log& destination)
        : log(destination)
    {
    }

    Log& log;
    std::mutex mutex; // guards the fields below
    std::condition_variable changed;
    std::list<std::string> running;
    bool closed = false;
};

Tasks::Tasks(Context context, Log& log)
    : context_(std::move(context))
    , state_(std::make_shared<State>(log))
{
}

Tasks::~Tasks()
{
    std::unique_lock lock(state_->mutex);
    state_->closed = true;
    state_->changed.wait(lock, [&] { return state_->running.empty(); });
}

Task Tasks::start(std::string name, std::function<void(Context const&)> work)
{
    std::unique_lock lock(state_->mutex);
    if (state_->closed)
        return {};
    // A list iterator stays valid while other entries come and go, so the thread can keep it and
    // read its name without the lock.
    auto const entry = state_->running.insert(state_->running.end(), std::move(name));
    lock.unlock();

    Task task;
    task.state_ = std::make_shared<Task::State>(context_);
    auto run = [state = state_, entry, self = task.state_, work = std::move(work)]() mutable {
        try {
            work(self->cancellation.context());
        } catch (std::exception const& error) {
            state->log("{} stopped: {}", *entry, error.what());
        }
        self->cancellation.cancel();
        work = nullptr; // release the captures before anybody stops waiting
        self->finished.close();
        // Comes last because the owner's wait may end here. The captured state keeps the mutex
        // alive even if Tasks is destroyed right after.
        std::lock_guard done(state->mutex);
        state->running.erase(entry);
        state->changed.notify_all();
    };
    try {
        std::thread(std::move(run)).detach();
        return task;
    } catch (std::system_error const& error) {
        state_->log("{} could not be started: {}", *entry, error.what());
        // No thread will erase this entry, and the destructor would wait for it forever.
        lock.lock();
        state_->running.erase(entry);
        return {};
    }
}

std::vector<std::string> Tasks::join(Duration timeout)
{
    std::unique_lock lock(state_->mutex);
    state_->closed = true;
    state_->changed.wait_for(lock, timeout, [&] { return state_->running.empty(); });
    return { state_->running.begin(), state_->running.end() };
}

} // namespace zelvik
