#include "platform/child_guard.h"

#include "platform/linux/guarded_child.h"
#include "platform/linux/open_file.h"
#include "platform/linux/spawn.h"

#include <atomic>
#include <csignal>
#include <map>
#include <mutex>
#include <sys/stat.h>

namespace zelvik {
namespace {

constexpr std::string_view guardFlag = "--guard-children";

struct Message {
    std::uint64_t pipe;
    int process; // 0: not known yet
    bool ended;
};

std::atomic<bool> isEnabled = false;

// Returns the pipe to the guard, which is empty if that could not be started.
Descriptor startGuard()
{
    int ends[2];
    if (pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0)
        return {};
    Descriptor const reading(ends[0]);
    Descriptor writing(ends[1]);
    fcntl(reading.number(), F_SETFL, 0);
    auto const nothing = openFile("/dev/null", O_RDWR);
    // It must not keep anything of ours in use: no folder, no output that somebody reads to its end.
    Command const command {
        .program = "/proc/self/exe", .arguments = { std::string(guardFlag) }, .folder = "/", .inheritEnvironment = false
    };
    if (!nothing || !spawn(command, { reading.number(), nothing->number(), nothing->number() }))
        return {};
    return writing;
}

void tellGuard(Message const& message)
{
    if (!isEnabled || message.pipe == 0)
        return;
    static Descriptor const* const guard = new Descriptor(startGuard()); // open until the process exits
    (void)!write(guard->number(), &message, sizeof message);
}

void killWriters(std::uint64_t pipe)
{
    auto const target = fmt::format("pipe:[{}]", pipe);
    std::error_code unreadable;
    for (auto const& process : ownProcesses()) {
        if (std::filesystem::read_symlink(fmt::format("/proc/{}/fd/1", process.id), unreadable) == target)
            killProcessTree(process.id);
    }
}

// Reads until every copy of the pipe's other end is closed. A child has one until just before its program runs, so by
// then each can be found.
[[noreturn]] void runGuard()
{
    std::map<std::uint64_t, int> children;
    for (Message message {}; read(STDIN_FILENO, &message, sizeof message) == sizeof message;) {
        if (message.ended)
            children.erase(message.pipe);
        else
            children[message.pipe] = message.process;
    }
    for (auto const& [pipe, process] : children) {
        if (process == 0) {
            killWriters(pipe);
            continue;
        }
        killProcessTree(process);
        kill(-process, SIGKILL); // what it has left in its group, if it has already exited because its input ended
    }
    _exit(0);
}

} // namespace

void guardChildren(int argc, char** argv)
{
    if (argc == 2 && argv[1] == guardFlag)
        runGuard();
    isEnabled = true;
}

void GuardedChild::expect(int outputPipe)
{
    struct stat status { };
    if (fstat(outputPipe, &status) == 0)
        pipe_ = status.st_ino;
    tellGuard({ pipe_, 0, false });
}

void GuardedChild::setProcess(int processId)
{
    tellGuard({ pipe_, processId, false });
}

void GuardedChild::forget()
{
    tellGuard({ pipe_, 0, true });
    pipe_ = 0;
}

} // namespace zelvik
