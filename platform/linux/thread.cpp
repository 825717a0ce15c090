#include "platform/thread.h"

#include "platform/linux/system_error.h"

#include <memory>
#include <pthread.h>

namespace zelvik {

Result<> startSmallThread(std::function<void()> function)
{
    constexpr std::size_t hugePage = 2 << 20;
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, hugePage - (64 << 10));
    pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);

    auto owned = std::make_unique<std::function<void()>>(std::move(function));
    auto const run = [](void* argument) -> void* {
        std::unique_ptr<std::function<void()>> const work(static_cast<std::function<void()>*>(argument));
        (*work)();
        return nullptr;
    };
    pthread_t thread;
    int const outcome = pthread_create(&thread, &attributes, run, owned.get());
    pthread_attr_destroy(&attributes);
    if (outcome != 0)
        return fail(systemError(outcome).within("start a thread"));
    (void)owned.release();
    return {};
}

} // namespace zelvik
