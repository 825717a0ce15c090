// A service that is made once, on first use.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <utility>

namespace zelvik {

template <class T>
class Lazy {
public:
    explicit Lazy(std::function<std::shared_ptr<T>()> make)
        : make_(std::move(make))
    {
    }

    // The service, made by the first call; concurrent first calls make one. Nothing after close().
    std::shared_ptr<T> get()
    {
        std::lock_guard lock(mutex_);
        if (!service_ && make_)
            service_ = std::exchange(make_, nullptr)();
        return service_;
    }

    // The service if somebody has used it already.
    std::shared_ptr<T> peek() const
    {
        std::lock_guard lock(mutex_);
        return service_;
    }

    // From now on there is no service, and none can be made. Gives the one that was made, for its own shutdown.
    std::shared_ptr<T> close()
    {
        std::lock_guard lock(mutex_);
        make_ = nullptr;
        return std::exchange(service_, nullptr);
    }

private:
    mutable std::mutex mutex_; // guards both; held while the service is made
    std::function<std::shared_ptr<T>()> make_;
    std::shared_ptr<T> service_;
};

} // namespace zelvik
