#include "core/shared_file.h"

namespace zelvik {

static Result<> makeParentFolder(Path const& path)
{
    return path.has_parent_path() ? makeFolder(path.parent_path(), Access::Private) : Result<>();
}

bool isMissing(Path const& path)
{
    std::error_code error;
    return !std::filesystem::exists(path, error) && !error;
}

Result<> createIfMissing(Path const& path, std::string_view content)
{
    if (!isMissing(path))
        return {};
    TRY(makeParentFolder(path));
    auto created = createFile(path, content, Access::Private);
    if (!created && created.error().is(Cause::AlreadyExists))
        return {};
    return created;
}

Result<FileLock> lockForCompletion(Path const& path)
{
    Path lock = path;
    lock += ".lock";
    return FileLock::acquire(lock);
}

Result<> savePrivately(Path const& path, std::string_view content)
{
    TRY(makeParentFolder(path));
    return replaceFile(path, content, Access::Private);
}

} // namespace zelvik
