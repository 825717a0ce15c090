#include "launch/host_programs.h"

#include "base/text.h"

#include <algorithm>

namespace zelvik::launch {

namespace {

// The Codex desktop application keeps each version in a folder of its own.
std::string windowsCodexAppBinary(Environment const& environment)
{
    auto const localData = windowsLocalAppData(environment);
    if (localData.empty())
        return {};
    auto const root = localData / "Programs" / "OpenAI" / "Codex" / "bin";
    std::vector<Path> folders;
    std::error_code missing;
    for (std::filesystem::directory_iterator entry(root, missing), end; entry != end; entry.increment(missing))
        folders.push_back(entry->path());
    std::ranges::sort(folders);
    folders.insert(folders.begin(), root);

    std::vector<Path> candidates;
    for (auto const& folder : folders)
        candidates.insert(candidates.end(), { folder / "codex.exe", folder / "codex" });
    return newestExistingFile(candidates);
}

} // namespace

bool isCmdShim(std::string_view path)
{
    auto const lower = text::toLower(path);
    return lower.ends_with(".cmd") || lower.ends_with(".bat");
}

Result<Command> hostCommand(
    Environment const& environment, std::string const& program, std::vector<std::string> arguments)
{
    if (!isCmdShim(program))
        return environment.command(program, std::move(arguments));
    // cmd.exe interprets these even inside quotes, so that a task's text could run commands.
    for (auto const& argument : arguments) {
        if (argument.find_first_of("&|<>^%\"\r\n") != std::string::npos)
            return fail("cmd.exe can't be given {}", text::quote(text::abbreviate(argument)));
    }
    arguments.insert(arguments.begin(), { "/c", program });
    return environment.command("cmd.exe", std::move(arguments));
}

std::string newestExistingFile(std::vector<Path> const& candidates)
{
    Path newest;
    std::filesystem::file_time_type newestTime;
    for (auto const& candidate : candidates) {
        if (!isFile(candidate))
            continue;
        std::error_code unreadable;
        auto const time = std::filesystem::last_write_time(candidate, unreadable);
        if (newest.empty() || time > newestTime) {
            newest = candidate;
            newestTime = time;
        }
    }
    return newest;
}

Path windowsLocalAppData(Environment const& environment)
{
    if (auto const folder = environment.value("LOCALAPPDATA"); !folder.empty())
        return folder;
    auto const home = environment.value("HOME");
    return home.empty() ? Path() : Path(home) / "AppData" / "Local";
}

std::string windowsHostFind(Environment const& environment, std::string const& program)
{
    if (program == "codex") {
        if (auto application = windowsCodexAppBinary(environment); !application.empty())
            return application;
    }
    std::vector<Path> candidates;
    auto const add = [&](Path const& folder, std::initializer_list<char const*> extensions) {
        for (std::string const extension : extensions)
            candidates.push_back(folder / (program + extension));
    };
    if (Path const data = environment.value("APPDATA"); !data.empty())
        add(data / "npm", { ".cmd", ".exe", "" });
    if (auto const data = windowsLocalAppData(environment); !data.empty())
        add(data / "Programs" / program, { ".exe", ".cmd", "" });
    if (Path const home = environment.value("HOME"); !home.empty())
        add(home / ".local" / "bin", { ".exe", ".cmd", "" });
    return newestExistingFile(candidates);
}

bool hostCLICommandWorks(Context const& context, Environment const& environment, std::string const& program)
{
    if (!isFile(program))
        return false;
    auto const command = hostCommand(environment, program, { "--version" });
    auto const ran = command ? run(context.withTimeout(std::chrono::seconds(4)), *command) : fail(command.error());
    return ran && ran->exit.succeeded();
}

} // namespace zelvik::launch
