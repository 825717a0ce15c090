// The way from all other threads to the window's.
#pragma once

#include <QObject>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <optional>

namespace zelvik {

// Made on the window's thread.
class WindowThread {
public:
    // Runs the function soon, after those that were given before. Once this has been closed, it is dropped.
    void post(std::function<void()>);

    // Waits until the function has called, once, what it is given; that may be long after it has returned. Nothing when
    // it never will because its dialog or the window's thread has gone. Not to be called on that thread.
    template <class T>
    std::optional<T> ask(std::function<void(std::function<void(T)>)> question)
    {
        auto promise = std::make_shared<std::promise<T>>();
        auto answer = promise->get_future();
        post([question = std::move(question), promise = std::move(promise)]() mutable {
            question([promise = std::move(promise)](T value) { promise->set_value(std::move(value)); });
        });
        try {
            return answer.get();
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
