#include "platform/temporary_path.h"

#include "platform/linux/open_file.h"
#include "platform/linux/system_error.h"
#include "platform/program.h"

#include <algorithm>
#include <sys/file.h>
#include <sys/stat.h>

namespace zelvik {
namespace {

// Locks a path that was just created. Returns false if removeLeftPaths() of another process was faster.
bool lockNew(Descriptor const& file, Path const& path)
{
    while (flock(file.number(), LOCK_EX) != 0 && errno == EINTR) { }
    struct stat locked { };
    struct stat named { };
    return fstat(file.number(), &locked) == 0 && lstat(path.c_str(), &named) == 0 && locked.st_ino == named.st_ino;
}

} // namespace

Result<TemporaryPath> TemporaryPath::createFile(Path const& path, std::string_view content)
{
    for (;;) {
        auto file = TRY(openFile(path, O_WRONLY | O_CREAT | O_EXCL, 0600));
        if (!lockNew(file, path))
            continue;
        int const descriptor = file.release();
        TemporaryPath created(path, descriptor);
        TRY(within("write " + path.native(), writeAll(descriptor, content)));
        return created;
    }
}

Result<TemporaryPath> TemporaryPath::createFolder(std::string_view prefix)
{
    for (;;) {
        auto path = TRY(makeTemporaryFolder(prefix));
        auto folder = openFile(path, O_RDONLY | O_DIRECTORY);
        if (folder && lockNew(*folder, path))
            return TemporaryPath(std::move(path), folder->release());
        if (!folder && !folder.error().is(Cause::NotFound))
            return fail(folder.error());
    }
}

TemporaryPath::~TemporaryPath()
{
    if (path_.empty())
        return;
    (void)removeAll(path_);
    close(lock_);
}

void removeLeftPaths(Path const& folder, std::initializer_list<std::string_view> prefixes)
{
    std::error_code failure;
    for (std::filesystem::directory_iterator entry(folder, failure), end; !failure && entry != end;
         entry.increment(failure)) {
        auto const name = entry->path().filename().native();
        if (std::ranges::none_of(prefixes, [&](auto prefix) { return name.starts_with(prefix); }))
            continue;
        // Other users may have put anything into the system's temporary folder.
        auto const left = openFile(entry->path(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
        struct stat status { };
        if (left && fstat(left->number(), &status) == 0 && status.st_uid == geteuid()
            && flock(left->number(), LOCK_EX | LOCK_NB) == 0)
            (void)removeAll(entry->path());
    }
}

} // namespace zelvik
