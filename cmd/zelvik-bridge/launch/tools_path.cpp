/*
 * Puts the folder with the bundled ripgrep first on the search path: directly in this process's
 * PATH, or for WSL as an export statement before a shell command.
 */
#include "launch/tools_path.h"

#include "base/text.h"
#include "launch/quoting.h"
#include "launch/wsl.h"
#include "platform/system.h"

namespace zelvik::launch {

Result<> configureBundledTools()
{
    std::string const folder(text::trim(environment("ZELVIK_TOOLS_DIR")));
    if (folder.empty())
        return {};
    if (!isFile(Path(folder) / fmt::format("rg{}", programSuffix)))
        return fail("bundled ripgrep is missing from {}", folder);
    auto const path = environment("PATH");
    // An empty PATH gets no separator, since an empty entry would mean the current folder on POSIX
    // systems.
    return setEnvironment("PATH", path.empty() ? folder : folder + searchPathSeparator + path);
}

std::string wslToolsShellPrefix(Environment const& environment)
{
    auto const folder = environment.value("ZELVIK_WSL_TOOLS_DIR");
    // Checked under the host's path; only the export uses the converted one.
    if (folder.empty() || !isFile(Path(folder) / "rg"))
        return {};
    return fmt::format(R"(export PATH={}:"$PATH"; )", posixQuote(wslPath(folder)));
}

} // namespace zelvik::launch
