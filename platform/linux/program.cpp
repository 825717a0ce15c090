#include "platform/program.h"

#include "platform/linux/child_registry.h"
#include "platform/linux/descriptor.h"

#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <malloc.h>
#include <semaphore.h>

namespace zelvik {

void openStandardStreams()
{
    // The lowest free number is taken each time, so this ends with the first one behind the standard streams.
    int descriptor;
    do
        descriptor = open("/dev/null", O_RDWR);
    while (descriptor >= 0 && descriptor <= STDERR_FILENO);
    Descriptor const beyond(descriptor);
}

void releaseLargeAllocations()
{
    // Left to itself, the allocator raises this limit to the largest block it has seen and then keeps such blocks.
    mallopt(M_MMAP_THRESHOLD, 256 << 10);
}

void ignoreBrokenPipes()
{
    std::signal(SIGPIPE, SIG_IGN);
}

// Posted by the signal handler, which may run at any moment: it outlives every watch.
static sem_t signalled;

TerminationWatch::TerminationWatch(std::function<void()> onFirstSignal)
{
    sem_init(&signalled, 0, 0);
    thread_ = std::jthread([onFirstSignal = std::move(onFirstSignal)](std::stop_token const& watchEnds) {
        while (sem_wait(&signalled) != 0) { }
        if (!watchEnds.stop_requested())
            onFirstSignal();
    });

    // A handler works whichever thread gets the signal, and child processes don't inherit it.
    struct sigaction action { };
    action.sa_handler = [](int) {
        int const interrupted = errno;
        sem_post(&signalled);
        errno = interrupted;
    };
    action.sa_flags = SA_RESTART;
    sigset_t watched;
    sigemptyset(&watched);
    for (int const signal : { SIGINT, SIGTERM, SIGHUP }) {
        struct sigaction old { };
        sigaction(signal, nullptr, &old);
        if (signal == SIGHUP && old.sa_handler == SIG_IGN)
            continue; // started to outlive its terminal
        sigaction(signal, &action, nullptr);
        sigaddset(&watched, signal);
    }
    // Whoever started us may have had them blocked.
    pthread_sigmask(SIG_UNBLOCK, &watched, nullptr);
}

TerminationWatch::~TerminationWatch()
{
    thread_.request_stop();
    sem_post(&signalled);
}

void exitNow(int status)
{
    killRegisteredChildren();
    _exit(status);
}

} // namespace zelvik
