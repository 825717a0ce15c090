// Files and folders that must not outlive their process, because they hold sign-ins, secrets or pictures.
#pragma once

#include "platform/files.h"

#include <initializer_list>

namespace zelvik {

// Removes the file or folder on destruction. If the process is killed, removeLeftPaths() does it.
class TemporaryPath {
public:
    // A new file (0600) in an existing folder. Fails with Cause::AlreadyExists if the name is taken.
    static Result<TemporaryPath> createFile(Path const&, std::string_view content);

    // A uniquely named folder (0700) with the given prefix in the system's temporary folder. The prefix may also be an
    // absolute path.
    static Result<TemporaryPath> createFolder(std::string_view prefix);

    TemporaryPath(TemporaryPath&& other) noexcept
        : path_(std::exchange(other.path_, {}))
        , lock_(std::exchange(other.lock_, -1))
    {
    }
    ~TemporaryPath();

    Path const& path() const { return path_; }

private:
    TemporaryPath(Path path, int lock)
        : path_(std::move(path))
        , lock_(lock)
    {
    }

    Path path_;     // empty after a move
    int lock_ = -1; // tells other processes that this one is alive
};

// Removes what this user's killed processes have left in the folder, under names with one of these prefixes. What a
// living process has created as a TemporaryPath stays.
void removeLeftPaths(Path const& folder, std::initializer_list<std::string_view> prefixes);

} // namespace zelvik
