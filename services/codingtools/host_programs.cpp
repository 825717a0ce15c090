/*
 * Gathers the paths where copies of a coding tool may be, keeps those that are files, and finds
 * the first that runs. installedCopies() joins the lists in order of preference, and
 * findWorkingProgram() tries them in that order with programWorks(). The trial run gets its
 * command from hostCommand(), which puts cmd.exe in front of batch files. The folders come from
 * the variables of the given Environment, and a place whose variables are unset is left out.
 */
#include "services/codingtools/host_programs.h"

#include "base/text.h"

#include <algorithm>

namespace zelvik::codingtools {

using namespace std::chrono_literals;

namespace {

// The folders in this folder, by name. Links are left out: they lead to a folder that is there under its own name.
std::vector<Path> foldersIn(Path const& folder)
{
    std::vector<Path> folders;
    std::error_code ignored;
    // With the error code a missing or unreadable folder yields the end iterator, so the result is
    // empty and nothing is thrown. A range-based loop would throw if advancing failed.
    for (std::filesystem::directory_iterator entry(folder, ignored), end; entry != end; entry.increment(ignored)) {
        if (entry->is_directory(ignored) && !entry->is_symlink(ignored))
            folders.push_back(entry->path());
    }
    // The order in which a directory lists its entries is unspecified, so sorting keeps the result
    // the same from run to run.
    std::ranges::sort(folders, {}, &Path::native);
    return folders;
}

std::vector<Path> filesAmong(std::vector<Path> candidates)
{
    std::erase_if(candidates, [](Path const& candidate) { return !isFile(candidate); });
    return candidates;
}

std::vector<Path> newestFirst(std::vector<Path> files)
{
    std::error_code ignored;
    // Being stable, it leaves files of the same age in the caller's order, so the order of folders
    // and extensions decides ties. If a time can't be read, the call returns the smallest one,
    // which puts that file last.
    std::ranges::stable_sort(
        files, std::greater(), [&](Path const& file) { return std::filesystem::last_write_time(file, ignored); });
    return files;
}

// The program is in the folder itself, in "active", or in a folder of its own in "active".
std::vector<Path> stagedOpenCode(Environment const& environment)
{
    Path const folder = environment.value("OPENCODE_DIR");
    if (folder.empty())
        return {};
    auto places = foldersIn(folder / "active");
    // The order is "active", then the folder itself, then the folders inside "active" by name.
    // This list isn't sorted by age, so that order is the preference.
    places.insert(places.begin(), { folder / "active", folder });
    std::vector<Path> candidates;
    for (auto const& place : places)
        candidates.insert(candidates.end(), { place / "opencode.exe", place / "opencode" });
    return filesAmong(std::move(candidates));
}

// The Codex desktop application keeps each version in a folder of its own.
std::vector<Path> codexOfTheApplication(Environment const& environment)
{
    auto const localData = windowsLocalAppData(environment);
    if (localData.empty())
        return {};
    auto const root = localData / "Programs" / "OpenAI" / "Codex" / "bin";
    auto folders = foldersIn(root);
    folders.insert(folders.begin(), root);
    std::vector<Path> candidates;
    for (auto const& folder : folders)
        candidates.insert(candidates.end(), { folder / "codex.exe", folder / "codex" });
    return newestFirst(filesAmong(std::move(candidates)));
}

std::vector<Path> inInstallPlaces(Environment const& environment, std::string const& program)
{
    std::vector<Path> candidates;
    auto const add = [&](Path const& folder, std::initializer_list<char const*> extensions) {
        for (std::string const extension : extensions)
            candidates.push_back(folder / (program + extension));
    };
    if (Path const data = environment.value("APPDATA"); !data.empty())
        add(data / "npm", { ".cmd", ".exe", "" });
    if (auto const data = windowsLocalAppData(environment); !data.empty())
        add(data / "Programs" / program, { ".exe", ".cmd", "" });
    if (Path const home = environment.value("HOME"); !home.empty()) {
        add(home / ".local" / "bin", { ".exe", ".cmd", "" });
        if (program == "opencode")
            add(home / ".opencode" / "bin", { ".exe", "" });
    }
    return newestFirst(filesAmong(std::move(candidates)));
}

bool needsCmd(std::string_view program)
{
    // In lower case, because Windows ignores case in file names and TOOL.CMD is a batch file too.
    auto const lower = text::toLower(program);
    return lower.ends_with(".cmd") || lower.ends_with(".bat");
}

} // namespace

std::vector<Path> installedCopies(Environment const& environment, std::string const& program)
{
    // Nothing removes duplicates: a copy in ~/.local/bin is listed twice if PATH leads to it as
    // well.
    std::vector<Path> copies;
    auto const add = [&](std::vector<Path> const& more) { copies.insert(copies.end(), more.begin(), more.end()); };
    if (program == "opencode")
        add(stagedOpenCode(environment));
    auto const addFromPath = [&](std::string_view name) {
        // Adds at most one path per name, the one that the PATH lookup returns.
        if (auto const inPath = environment.findProgram(name))
            copies.push_back(*inPath);
    };
    addFromPath(program);
    if (program == "opencode")
        addFromPath("opencode.exe"); // its npm package calls it so on every system
    if (program == "codex")
        add(codexOfTheApplication(environment));
    add(inInstallPlaces(environment, program));
    return copies;
}

std::string findWorkingProgram(Context const& context, Environment const& environment, std::string const& program)
{
    auto const copies = installedCopies(environment, program);
    // Stops at the first success, so copies further down aren't started. Each trial launches a
    // process, which is why the order of the list matters for speed too.
    auto const found
        = std::ranges::find_if(copies, [&](Path const& copy) { return programWorks(context, environment, copy); });
    return found == copies.end() ? std::string() : found->native();
}

bool programWorks(Context const& context, Environment const& environment, std::string const& program)
{
    // Checked first, so that no process is started for a path that isn't a file.
    if (!isFile(program))
        return false;
    auto const command = hostCommand(environment, program, { "--version" });
    auto const ran = command ? run(context.withTimeout(4s), *command) : fail(command.error());
    // Running into the limit of four seconds counts as working, but the caller's own deadline
    // gives the same error. context.ended() tells them apart: if the caller had one second left,
    // the context has ended and the answer is false.
    return ran ? ran->exit.succeeded() : ran.error().is(Cause::DeadlineExceeded) && !context.ended();
}

Result<Command> hostCommand(
    Environment const& environment, std::string const& program, std::vector<std::string> arguments)
{
    if (!needsCmd(program))
        return environment.command(program, std::move(arguments));
    // cmd.exe interprets these even inside quotes, so that a task's text could run commands.
    for (auto const& argument : arguments) {
        // One such character in any argument refuses the whole command. The message quotes a
        // shortened form, since an argument can be long.
        if (argument.find_first_of("&|<>^%\"\r\n") != std::string::npos)
            return fail("cmd.exe can't be given {}", text::quote(text::abbreviate(argument)));
    }
    // The result has the form cmd.exe /c tool.cmd --version; /c makes cmd.exe run that command and
    // then exit.
    arguments.insert(arguments.begin(), { "/c", program });
    return environment.command("cmd.exe", std::move(arguments));
}

Path windowsLocalAppData(Environment const& environment)
{
    if (auto const folder = environment.value("LOCALAPPDATA"); !folder.empty())
        return folder;
    // Falls back to the usual place below the home folder: with HOME=C:\Users\me it is
    // AppData\Local in there. The empty path tells callers to skip the places that depend on it.
    auto const home = environment.value("HOME");
    return home.empty() ? Path() : Path(home) / "AppData" / "Local";
}

} // namespace zelvik::codingtools
