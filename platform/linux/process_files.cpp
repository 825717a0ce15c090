#include "platform/linux/process_files.h"

#include "platform/linux/system_error.h"

#include <sys/syscall.h>

namespace zelvik {

Result<Path> programOf(std::string const& process)
{
    std::error_code failure;
    Path const link = "/proc/" + process + "/exe";
    std::string program = std::filesystem::read_symlink(link, failure);
    if (failure)
        return fail(systemError(failure.value()).within("read " + link.native()));
    // The kernel appends this when an update has replaced the executable.
    constexpr std::string_view replaced = " (deleted)";
    if (program.ends_with(replaced))
        program.resize(program.size() - replaced.size());
    return Path(std::move(program));
}

Descriptor watchProcess(int processId)
{
    return Descriptor(int(syscall(SYS_pidfd_open, processId, 0)));
}

} // namespace zelvik
