// Files that are whole or not there, private to the user where they must be.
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

// Errors of a missing file carry Cause::NotFound.
Result<std::string> readFile(Path const&);

// With its parents. A folder that exists keeps its permissions.
Result<> makeFolder(Path const&, Access);

// Replaces the file whole or not at all: after a crash or with a full disk the old content stands. An existing file's
// permissions are kept. The folder must exist.
Result<> replaceFile(Path const&, std::string_view content, Access);

// Creates the file with its whole content if it is missing, else fails with Cause::AlreadyExists and leaves it alone.
// Of several processes doing this at once exactly one succeeds, and the others can read its content at once. A power
// failure within the next seconds may take the file away again, but never a part of it.
Result<> createFile(Path const&, std::string_view content, Access);

// A new folder of its own (0700) in the system's temporary folder. The prefix begins its name.
Result<Path> makeTemporaryFolder(std::string_view prefix);

// Waits until all that was written below the folder would outlast a power failure. What replaceFile() writes does so by
// itself; this is for many small files, where it takes a fraction of the time.
Result<> syncFolder(Path const&);

// Removes a file, or a folder with all that is in it; what isn't there is no failure.
Result<> removeAll(Path const&);

// An exclusive lock on a file, which is created when missing (0600) and never deleted. It holds between processes and
// between the threads of one process; a crash releases it.
class FileLock {
public:
    static Result<FileLock> acquire(Path const&);    // waits as long as it takes
    static Result<FileLock> tryAcquire(Path const&); // fails with Cause::AlreadyExists when somebody else has it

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
