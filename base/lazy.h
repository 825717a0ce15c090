// A service that is created once, on first use.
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

    // The first call creates the service, also when several are concurrent. Null after close().
    std::shared_ptr<T> get()
    {
        std::lock_guard lock(mutex_);
        if (!service_ && make_)
            service_ = std::exchange(make_, nullptr)();
        return service_;
    }

    // The service if it has been created.
    std::shared_ptr<T> peek() const
    {
        std::lock_guard lock(mutex_);
        return service_;
    }

    // Prevents further use and creation. Returns the service, if there is one, so that the caller can shut it down.
    std::shared_ptr<T> close()
    {
        std::lock_guard lock(mutex_);
        make_ = nullptr;
        return std::exchange(service_, nullptr);
    }

private:
    mutable std::mutex mutex_; // guards both fields; held while the service is created
    std::function<std::shared_ptr<T>()> make_;
    std::shared_ptr<T> service_;
};

} // namespace zelvik
