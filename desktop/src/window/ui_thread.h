// Runs functions on the UI thread from other threads.
#pragma once

#include <QObject>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <optional>

namespace zelvik {

// Create it on the UI thread.
class UiThread {
public:
    // Queues the function; functions run in order. After close() it is dropped.
    void post(std::function<void()>);

    // Runs the function on the UI thread and blocks until it calls its callback, which it may do once, also after
    // returning. Returns nullopt if the callback is destroyed without being called. Don't call this on the UI thread.
    template <class T>
    std::optional<T> call_and_wait(std::function<void(std::function<void(T)>)> function)
    {
        auto promise = std::make_shared<std::promise<T>>();
        auto result = promise->get_future();
        post([function = std::move(function), promise = std::move(promise)]() mutable {
            function([promise = std::move(promise)](T value) { promise->set_value(std::move(value)); });
        });
        try {
            return result.get();
        } catch (std::future_error const&) {
            return std::nullopt;
        }
    }

    void close();

private:
    std::mutex lock_; // guards receiver_
    std::unique_ptr<QObject> receiver_ = std::make_unique<QObject>();
};

} // namespace zelvik
