#include "platform/files.h"

#include "platform/linux/open_file.h"
#include "platform/linux/system_error.h"

#include <sys/file.h>

namespace zelvik {

// flock() belongs to the open file, not to the process: each lock opens the file anew, so that threads exclude each
// other like processes do.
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
    // A child process that is just being started still has a copy of the descriptor; closing ours would not do.
    flock(descriptor_, LOCK_UN);
    close(descriptor_);
}

} // namespace zelvik
