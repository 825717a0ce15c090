#include "window/ui_thread.h"

namespace zelvik {

void UiThread::post(std::function<void()> function)
{
    std::lock_guard const lock(lock_);
    if (receiver_)
        QMetaObject::invokeMethod(receiver_.get(), std::move(function), Qt::QueuedConnection);
}

void UiThread::close()
{
    std::unique_lock lock(lock_);
    auto const receiver = std::move(receiver_);
    lock.unlock(); // destroying queued functions may call post()
}

} // namespace zelvik
