#include "window/window_thread.h"

namespace zelvik {

void WindowThread::post(std::function<void()> function)
{
    std::lock_guard const lock(lock_);
    if (receiver_)
        QMetaObject::invokeMethod(receiver_.get(), std::move(function), Qt::QueuedConnection);
}

void WindowThread::close()
{
    std::unique_lock lock(lock_);
    auto const receiver = std::move(receiver_);
    lock.unlock(); // what still waits there is destroyed, and may have something to say
}

} // namespace zelvik
