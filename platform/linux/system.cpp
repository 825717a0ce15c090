#include "platform/system.h"

#include "base/text.h"
#include "platform/linux/open_file.h"
#include "platform/linux/process_files.h"
#include "platform/linux/system_error.h"

#include <array>
#include <cstdlib>
#include <sys/statvfs.h>
#include <unistd.h>

namespace zelvik {

std::string environment(char const* name)
{
    char const* const value = getenv(name);
    return value ? value : "";
}

std::vector<std::string> environmentEntries()
{
    std::vector<std::string> entries;
    for (char** entry = environ; entry && *entry; ++entry)
        entries.emplace_back(*entry);
    return entries;
}

Result<> setEnvironment(char const* name, std::string const& value)
{
    if (value.find('\0') != std::string::npos)
        return fail("set {}: the value holds a NUL", name);
    if (setenv(name, value.c_str(), 1) != 0)
        return failSystem("set {}", name);
    return {};
}

Result<Path> homeFolder()
{
    std::string home = environment("HOME");
    if (home.empty())
        return fail("HOME is not set");
    return Path(std::move(home));
}

Path temporaryFolder()
{
    std::string const folder = environment("TMPDIR");
    return folder.empty() ? "/tmp" : folder;
}

Result<Path> executablePath()
{
    return programOf("self");
}

static Result<Path> dataFolder(char const* variable, char const* belowHome)
{
    std::string const folder = environment(variable);
    if (!folder.empty())
        return Path(folder);
    return TRY(homeFolder()) / belowHome;
}

Result<Path> roamingDataFolder()
{
    return dataFolder("APPDATA", "AppData/Roaming");
}

Result<Path> localDataFolder()
{
    return dataFolder("LOCALAPPDATA", "AppData/Local");
}

std::string hostName()
{
    std::array<char, 256> name {}; // the longest has 64 characters
    if (gethostname(name.data(), name.size() - 1) != 0)
        return {};
    return std::string(text::trim(name.data()));
}

UserID currentUser()
{
    return { geteuid(), getegid() };
}

Result<std::uint64_t> freeDiskBytes(Path const& path)
{
    TRY(checkPath(path));
    struct statvfs disk { };
    if (statvfs(path.c_str(), &disk) != 0)
        return failSystem("measure {}", path.native());
    return std::uint64_t(disk.f_bavail) * disk.f_frsize;
}

Result<std::uint64_t> totalMemoryBytes()
{
    long const pages = sysconf(_SC_PHYS_PAGES);
    long const pageSize = sysconf(_SC_PAGESIZE);
    if (pages < 0 || pageSize < 0)
        return failSystem("measure memory");
    return std::uint64_t(pages) * std::uint64_t(pageSize);
}

std::optional<Path> findProgram(std::string_view name, std::string_view searchPath)
{
    auto runs = [](Path const& path) {
        std::error_code missing;
        return std::filesystem::is_regular_file(path, missing) && access(path.c_str(), X_OK) == 0;
    };
    if (name.find('/') != std::string_view::npos)
        return runs(name) ? std::optional<Path>(name) : std::nullopt;
    if (name.empty())
        return std::nullopt;
    for (std::string_view const folder : text::split(searchPath, searchPathSeparator)) {
        if (Path const path = Path(folder) / name; path.is_absolute() && runs(path))
            return path;
    }
    return std::nullopt;
}

} // namespace zelvik
