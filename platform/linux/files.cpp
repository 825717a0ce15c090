#include "platform/files.h"

#include "base/crypto.h"
#include "base/text.h"
#include "platform/linux/open_file.h"
#include "platform/linux/system_error.h"
#include "platform/program.h"
#include "platform/system.h"

#include <sys/stat.h>

namespace zelvik {
namespace {

constexpr off_t maxReadSize = 256 << 20;

mode_t filePermissions(Access access)
{
    return access == Access::Private ? 0600 : 0644;
}

Path folderOf(Path const& path)
{
    return path.has_parent_path() ? path.parent_path() : ".";
}

// Follows symbolic links, also when the target does not exist yet.
Path resolveLinks(Path path)
{
    constexpr int linkLimit = 40; // as in the kernel; a longer chain is treated as a loop
    for (int links = 0; links < linkLimit; ++links) {
        std::error_code notALink;
        Path const target = std::filesystem::read_symlink(path, notALink);
        if (notALink)
            break;
        path = path.parent_path() / target;
    }
    return path;
}

// A temporary file in the target's folder. It gets a name only when it is complete, so that an error or a crash while
// writing leaves nothing behind.
class PendingFile {
public:
    static Result<PendingFile> write(
        Path const& target, std::string_view content, mode_t permissions, struct stat const* replaced)
    {
        TRY(checkPath(target));
        Path const folder = folderOf(target);
        PendingFile pending;
        pending.path_ = folder / (".zelvik-" + TRY(crypto::randomHex(8)));
        pending.file_ = Descriptor(open(folder.c_str(), O_WRONLY | O_TMPFILE | O_CLOEXEC, permissions));
        if (!pending.file_ && errno == EOPNOTSUPP) { // network file systems don't support O_TMPFILE
            pending.file_
                = Descriptor(open(pending.path_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, permissions));
            pending.named_ = bool(pending.file_);
        }
        if (!pending.file_)
            return failSystem("open {}", target.native());

        int const file = pending.file_.number();
        if (replaced) {
            // Keep the owner. Only root can change it, and must, or the user's file would become root's.
            (void)!fchown(file, replaced->st_uid, replaced->st_gid);
            if (fchmod(file, permissions) != 0)
                return failSystem("chmod {}", target.native());
        }
        TRY(within("write " + target.native(), writeAll(file, content)));
        if (!content.empty() && fsync(file) != 0)
            return failSystem("write {}", target.native());
        return pending;
    }

    PendingFile(PendingFile&& other) noexcept
        : file_(std::move(other.file_))
        , path_(std::move(other.path_))
        , named_(std::exchange(other.named_, false))
    {
    }
    ~PendingFile()
    {
        if (named_)
            unlink(path_.c_str());
    }

    // Fails when the name is taken.
    Result<> linkAs(Path const& path)
    {
        std::string const self = fmt::format("/proc/self/fd/{}", file_.number());
        if (linkat(AT_FDCWD, self.c_str(), AT_FDCWD, path.c_str(), AT_SYMLINK_FOLLOW) != 0)
            return failSystem("create {}", path.native());
        return {};
    }

    Result<> replace(Path const& target)
    {
        if (!named_)
            TRY(linkAs(path_));
        named_ = rename(path_.c_str(), target.c_str()) != 0;
        if (named_)
            return failSystem("replace {}", target.native());
        return {};
    }

private:
    PendingFile() = default;
    Descriptor file_;
    Path path_; // the temporary name, used before the rename
    bool named_ = false;
};

// Makes a rename durable. If this fails, a power failure still leaves either the old or the new file.
void syncFolderOf(Path const& path)
{
    if (auto const folder = openFile(folderOf(path), O_RDONLY | O_DIRECTORY))
        (void)fsync(folder->number());
}

// Gives us all permissions for the folder and those below it. Some programs leave read-only folders, such as Go in its
// module cache, and their files can't be removed.
void allowChanges(Path const& folder)
{
    namespace fs = std::filesystem;
    std::error_code failure;
    if (!fs::is_directory(fs::symlink_status(folder, failure)))
        return;
    fs::permissions(folder, fs::perms::owner_all, fs::perm_options::add, failure);
    for (fs::directory_iterator entry(folder, failure), end; !failure && entry != end; entry.increment(failure))
        allowChanges(entry->path());
}

} // namespace

Result<> checkPath(Path const& path)
{
    if (path.native().find('\0') == std::string::npos)
        return {};
    return fail("the path {} holds a NUL", text::quote(path.native()));
}

Result<Descriptor> openFile(Path const& path, int flags, mode_t permissions)
{
    TRY(checkPath(path));
    int descriptor;
    do
        descriptor = open(path.c_str(), flags | O_CLOEXEC, permissions);
    while (descriptor < 0 && errno == EINTR);
    if (descriptor < 0)
        return failSystem("open {}", path.native());
    return Descriptor(descriptor);
}

Result<Descriptor> openRegularFile(Path const& path, struct stat& status)
{
    // Without O_NONBLOCK, opening a named pipe would wait for a writer.
    auto file = TRY(openFile(path, O_RDONLY | O_NONBLOCK));
    if (fstat(file.number(), &status) != 0)
        return failSystem("read {}", path.native());
    if (S_ISDIR(status.st_mode))
        return fail(systemError(EISDIR).within("read " + path.native()));
    if (!S_ISREG(status.st_mode))
        return fail("read {}: not a regular file", path.native());
    return file;
}

bool isFile(Path const& path)
{
    std::error_code missing;
    auto const status = std::filesystem::status(path, missing);
    return std::filesystem::exists(status) && !std::filesystem::is_directory(status);
}

bool dirExists(Path const& path)
{
    std::error_code failure;
    return std::filesystem::is_directory(path, failure);
}

bool hasMounts(Path const& folder)
{
    std::error_code failure;
    auto const path = std::filesystem::canonical(folder, failure) / "";
    return !failure
        && readFile("/proc/self/mountinfo").value_or("").contains(text::replaceAll(path.native(), " ", R"(\040)"));
}

Result<std::string> readFile(Path const& path)
{
    struct stat status { };
    auto const file = TRY(openRegularFile(path, status));
    if (status.st_size > maxReadSize)
        return fail("read {}: the file is too large", path.native());

    // One extra byte, so that the end is found without growing the buffer. Files in /proc report size 0.
    std::string content;
    std::size_t length = 0;
    for (std::size_t readSize = std::size_t(status.st_size) + 1;; readSize = std::max<std::size_t>(length, 4096)) {
        content.resize(length + readSize);
        while (length < content.size()) {
            ssize_t const count = read(file.number(), content.data() + length, content.size() - length);
            if (count < 0 && errno == EINTR)
                continue;
            if (count < 0)
                return failSystem("read {}", path.native());
            if (count == 0) {
                content.resize(length);
                return content;
            }
            length += std::size_t(count);
        }
    }
}

Result<> makeFolder(Path const& path, Access access)
{
    TRY(checkPath(path));
    mode_t const permissions = access == Access::Private ? 0700 : 0755;
    auto make = [&] { return mkdir(path.c_str(), permissions) == 0 ? 0 : errno; };
    int failure = make();
    if (failure == ENOENT && path.has_parent_path() && path.has_relative_path()) {
        TRY(makeFolder(path.parent_path(), access));
        failure = make();
    }
    std::error_code ignored;
    if (failure == 0 || std::filesystem::is_directory(path, ignored))
        return {};
    return fail(systemError(failure == EEXIST ? ENOTDIR : failure).within("mkdir " + path.native()));
}

Result<> replaceFile(Path const& path, std::string_view content, Access access)
{
    Path const target = resolveLinks(path);
    struct stat old { };
    bool const exists = stat(target.c_str(), &old) == 0;
    if (!exists && errno != ENOENT)
        return failSystem("open {}", path.native());
    // A rename would replace a device file, and would ignore the old file's write permission.
    if (exists && !S_ISREG(old.st_mode))
        return fail("replace {}: not a regular file", path.native());
    if (exists && faccessat(AT_FDCWD, target.c_str(), W_OK, AT_EACCESS) != 0)
        return failSystem("open {}", path.native());

    mode_t const kept = old.st_mode & (access == Access::Private ? 0700 : 07777);
    auto pending
        = TRY(PendingFile::write(target, content, exists ? kept : filePermissions(access), exists ? &old : nullptr));
    TRY(pending.replace(target));
    syncFolderOf(target);
    return {};
}

Result<> createFile(Path const& path, std::string_view content, Access access)
{
    Path const target = resolveLinks(path);
    auto pending = TRY(PendingFile::write(target, content, filePermissions(access), nullptr));
    // The folder is not synced: the first start creates many files and would take twice as long.
    return pending.linkAs(target);
}

Result<Path> makeTemporaryFolder(std::string_view prefix)
{
    std::string path = temporaryFolder() / fmt::format("{}XXXXXX", prefix);
    if (!mkdtemp(path.data()))
        return failSystem("mkdir {}", path);
    return Path(path);
}

Result<> syncFolder(Path const& path)
{
    // Start writing all files before waiting for any. One at a time would take ten times as long.
    for (bool const begin : { true, false }) {
        std::error_code failure;
        std::filesystem::recursive_directory_iterator entries(path, failure);
        for (; !failure && entries != end(entries); entries.increment(failure)) {
            std::error_code ignored;
            auto const type = entries->symlink_status(ignored).type();
            if (type != std::filesystem::file_type::regular && type != std::filesystem::file_type::directory)
                continue;
            auto const file = TRY(openFile(entries->path(), O_RDONLY));
            if (begin)
                (void)sync_file_range(file.number(), 0, 0, SYNC_FILE_RANGE_WRITE);
            else if (fsync(file.number()) != 0)
                return failSystem("write {}", entries->path().native());
        }
        if (failure)
            return fail(systemError(failure.value()).within("open " + path.native()));
    }
    syncFolderOf(path / "entry"); // syncs the folder itself
    return {};
}

Result<> removeAll(Path const& path)
{
    TRY(checkPath(path));
    std::error_code failure;
    std::filesystem::remove_all(path, failure);
    if (failure == std::errc::permission_denied) {
        allowChanges(path);
        std::filesystem::remove_all(path, failure);
    }
    if (failure)
        return fail(systemError(failure.value()).within("remove " + path.native()));
    return {};
}

} // namespace zelvik
