#include "platform/files.h"

#include "platform/linux/open_file.h"
#include "platform/linux/system_error.h"

#include <sys/file.h>

namespace zelvik {

// flock() locks an open file, not a process. Each lock opens the file again, so that threads exclude each other too.
static Result<Descriptor> lock(Path const& path, int operation)
{
    auto file = TRY(openFile(path, O_RDWR | O_CREAT, 0600));
    while (flock(file.number(), operation) != 0) {
        if (errno == EWOULDBLOCK)
            return fail(Error("lock " + path.native() + ": held by another", Cause::AlreadyExists));
        if (errno != EINTR)
            return failSystem("lock {}", path.native());
    }
    return file;
}

Result<FileLock> FileLock::acquire(Path const& path)
{
    return FileLock(TRY(lock(path, LOCK_EX)).release());
}

Result<FileLock> FileLock::tryAcquire(Path const& path)
{
    return FileLock(TRY(lock(path, LOCK_EX | LOCK_NB)).release());
}

FileLock::FileLock(FileLock&& other) noexcept
    : descriptor_(std::exchange(other.descriptor_, -1))
{
}

FileLock& FileLock::operator=(FileLock&& other) noexcept
{
    FileLock const old(std::exchange(descriptor_, std::exchange(other.descriptor_, -1)));
    return *this;
}

FileLock::~FileLock()
{
    if (descriptor_ < 0)
        return;
    // Unlock explicitly: a child process that is being started may still have a copy of the descriptor.
    flock(descriptor_, LOCK_UN);
    close(descriptor_);
}

} // namespace zelvik
