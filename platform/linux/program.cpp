#include "platform/program.h"

#include "platform/linux/child_registry.h"
#include "platform/linux/descriptor.h"

#include <cerrno>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <malloc.h>
#include <semaphore.h>

namespace zelvik {

void openStandardStreams()
{
    // open() returns the lowest free descriptor, so the loop ends at the first one above the standard streams.
    int descriptor;
    do
        descriptor = open("/dev/null", O_RDWR);
    while (descriptor >= 0 && descriptor <= STDERR_FILENO);
    Descriptor const unused(descriptor);
}

std::vector<std::string> takeArguments(int count, char** arguments)
{
    std::vector<std::string> taken(arguments, arguments + count);
    for (int i = 1; i < count; ++i)
        explicit_bzero(arguments[i], taken[std::size_t(i)].size()); // /proc/PID/cmdline shows this memory
    return taken;
}

void releaseLargeAllocations()
{
    // By default glibc raises this threshold to the largest block freed so far, and then keeps such blocks.
    mallopt(M_MMAP_THRESHOLD, 256 << 10);
}

void releaseFreeMemory()
{
    malloc_trim(0);
}

void ignoreBrokenPipes()
{
    std::signal(SIGPIPE, SIG_IGN);
}

// Static, because the signal handler that posts it may run after the watch is destroyed.
static sem_t signalled;

TerminationWatch::TerminationWatch(std::function<void()> onFirstSignal)
{
    sem_init(&signalled, 0, 0);
    thread_ = std::jthread([onFirstSignal = std::move(onFirstSignal)](std::stop_token const& stop) {
        while (sem_wait(&signalled) != 0) { }
        if (!stop.stop_requested())
            onFirstSignal();
    });

    // A handler works whichever thread gets the signal, and child processes don't inherit it.
    struct sigaction action { };
    action.sa_handler = [](int) {
        int const savedErrno = errno;
        sem_post(&signalled);
        errno = savedErrno;
    };
    action.sa_flags = SA_RESTART;
    sigset_t watched;
    sigemptyset(&watched);
    for (int const signal : { SIGINT, SIGTERM, SIGHUP }) {
        struct sigaction old { };
        sigaction(signal, nullptr, &old);
        if (signal == SIGHUP && old.sa_handler == SIG_IGN)
            continue; // started with nohup
        sigaction(signal, &action, nullptr);
        sigaddset(&watched, signal);
    }
    // The signal mask is inherited from the parent process.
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
