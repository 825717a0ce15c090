// Atomic file writes, folders and file locks.
#pragma once

#include "base/result.h"

#include <filesystem>
#include <string>
#include <string_view>

namespace zelvik {

using Path = std::filesystem::path;

enum class Access {
    Private,  // folders 0700, files 0600
    Ordinary, // folders 0755, files 0644
};

bool isFile(Path const&); // exists and is not a folder
bool dirExists(Path const&);
bool hasMounts(Path const& folder); // whether a drive is mounted somewhere below it

// A missing file is an error with Cause::NotFound. Reads only regular files, of up to 256 MB.
Result<std::string> readFile(Path const&);

// Also creates the parents. An existing folder keeps its permissions.
Result<> makeFolder(Path const&, Access);

// Replaces the file atomically: after a crash or with a full disk the old content remains. An existing file keeps its
// permissions, but a private one loses those of its group and of others. The folder must exist.
Result<> replaceFile(Path const&, std::string_view content, Access);

// Creates the file atomically, or fails with Cause::AlreadyExists. If several processes try at once, exactly one
// succeeds and the others can read its content immediately. A power failure in the next seconds may lose the file, but
// never leaves a partial one.
Result<> createFile(Path const&, std::string_view content, Access);

// Creates a uniquely named folder (0700) with the given prefix in the system's temporary folder.
Result<Path> makeTemporaryFolder(std::string_view prefix);

// Flushes everything below the folder to disk. replaceFile() does that for its own file; for many small files this is
// much faster.
Result<> syncFolder(Path const&);

// Removes a file, or a folder recursively. A missing path is not an error.
Result<> removeAll(Path const&);

// An exclusive lock on a file, which is created if missing (0600) and never deleted. It excludes other processes and
// other threads. A crash releases it.
class FileLock {
public:
    static Result<FileLock> acquire(Path const&);    // waits without a timeout
    static Result<FileLock> tryAcquire(Path const&); // fails with Cause::AlreadyExists if the lock is held

    FileLock(FileLock&& other) noexcept;
    FileLock& operator=(FileLock&&) noexcept;
    ~FileLock();

private:
    explicit FileLock(int descriptor)
        : descriptor_(descriptor)
    {
    }
    int descriptor_ = -1;
};

} // namespace zelvik
