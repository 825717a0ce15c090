#include "runs/python_packages.h"

#include "base/text.h"
#include "platform/system.h"
#include "runs/python_environment.h"

#include <re2/re2.h>

namespace zelvik::runs {

namespace {

// Whether a line such as "-e ." names a folder.
bool namesFolder(Path const& worktree, std::string_view line)
{
    static RE2 const requirement(R"((?:-e\s*|--editable[\s=]\s*)?(?:file:)?([^\s#;\-][^\s#;\[]*).*)");
    std::string target;
    return RE2::FullMatch({ line.data(), line.size() }, requirement, &target)
        && (target.starts_with('.') || target.contains('/')) && !target.contains("://") && !isFile(worktree / target);
}

// Also looks into the files that the file includes.
bool installsFolder(Path const& worktree, Path const& requirements, int depth = 0)
{
    static RE2 const include(R"((?:-r\s*|--requirement[\s=]\s*)(\S+).*)");
    auto const content = readFile(requirements).value_or("");
    return std::ranges::any_of(text::split(content, '\n'), [&](std::string_view line) {
        line = text::trim(line);
        std::string included;
        if (RE2::FullMatch({ line.data(), line.size() }, include, &included))
            return depth < 10 && installsFolder(worktree, requirements.parent_path() / included, depth + 1);
        return namesFolder(worktree, line);
    });
}

} // namespace

std::string pipInstallCommand(Path const& worktree)
{
    if (installsFolder(worktree, worktree / "requirements.txt"))
        return {};
    for (auto const* const name : virtualEnvironments) {
        if (dirExists(worktree / name)) // "uv" makes it without pip, and any other pip would install elsewhere
            return isFile(worktree / name / "bin/pip") ? fmt::format("{}/bin/pip install -r requirements.txt", name)
                                                       : "";
    }
    return findProgram("pip") ? "pip install -r requirements.txt" : "";
}

} // namespace zelvik::runs
