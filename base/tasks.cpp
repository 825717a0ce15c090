#include "base/tasks.h"

#include "base/log.h"

#include <condition_variable>
#include <list>
#include <mutex>
#include <thread>

namespace zelvik {

// Shared with the threads, so that one that returns late still finds it.
struct Tasks::State {
    explicit State(Log& destination)
        : log(destination)
    {
    }

    Log& log;
    std::mutex mutex; // guards what follows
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

bool Tasks::start(std::string name, std::function<void(Context const&)> work)
{
    std::unique_lock lock(state_->mutex);
    if (state_->closed)
        return false;
    auto const entry = state_->running.insert(state_->running.end(), std::move(name));
    lock.unlock();

    auto run = [state = state_, entry, context = context_, work = std::move(work)]() mutable {
        try {
            work(context);
        } catch (std::exception const& error) {
            state->log("{} stopped: {}", *entry, error.what());
        }
        work = nullptr; // what the work holds is gone before the owner stops waiting
        std::lock_guard done(state->mutex);
        state->running.erase(entry);
        state->changed.notify_all();
    };
    try {
        std::thread(std::move(run)).detach();
        return true;
    } catch (std::system_error const& error) {
        state_->log("{} could not be started: {}", *entry, error.what());
        lock.lock();
        state_->running.erase(entry);
        return false;
    }
}

std::vector<std::string> Tasks::join(Duration limit)
{
    std::unique_lock lock(state_->mutex);
    state_->closed = true;
    state_->changed.wait_for(lock, limit, [&] { return state_->running.empty(); });
    return { state_->running.begin(), state_->running.end() };
}

} // namespace zelvik
