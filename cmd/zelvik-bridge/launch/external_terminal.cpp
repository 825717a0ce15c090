#include "launch/external_terminal.h"

#include "base/text.h"
#include "launch/sign_in.h"

#include <algorithm>

namespace zelvik::launch {

namespace {

using Words = std::vector<std::string>;

Words operator+(Words left, Words const& right)
{
    left.insert(left.end(), right.begin(), right.end());
    return left;
}

bool isInsideWSL(std::string_view folder)
{
    return folder.starts_with('/') || folder.starts_with('~');
}

// In the folder if it exists, else in ours.
Result<> startInFolder(Environment const& environment, Words const& command, Path const& folder)
{
    std::error_code missing;
    TRY(startDetached({ .program = command.front(),
        .arguments = Words(command.begin() + 1, command.end()),
        .environment = wslCleanEnv(environment),
        .folder = std::filesystem::is_directory(folder, missing) ? folder : Path(),
        .inheritEnvironment = false }));
    return {};
}

} // namespace

std::string windowsChildWorkdir(std::string_view folder)
{
    auto const trimmed = text::trim(folder);
    return isInsideWSL(trimmed) ? std::string() : std::string(trimmed);
}

std::string wslTerminalCwd(std::string_view folder)
{
    auto const trimmed = text::trim(folder);
    return isInsideWSL(trimmed) ? std::string(trimmed) : std::string();
}

std::vector<std::string> wslCleanEnv(Environment const& environment)
{
    auto entries = environment.entries();
    std::erase_if(
        entries, [](std::string const& entry) { return entry.starts_with("WSL_") || entry.starts_with("WSLENV="); });
    if (std::ranges::none_of(entries, [](std::string const& entry) { return entry.starts_with("TERM="); }))
        entries.emplace_back("TERM=xterm-256color");
    return entries;
}

Result<> launchExternal(Environment const& environment, Words const& command, std::string_view folder)
{
    return startInFolder(environment, command, windowsChildWorkdir(folder));
}

Result<> openTerminalWindow(
    Environment const& environment, cliLaunchMode const& mode, TerminalCommand const& command, std::string_view folder)
{
    if (mode.viaWSL) {
        Words shell { "wsl.exe" };
        if (!text::isBlank(mode.distro))
            shell = shell + Words { "-d", mode.distro };
        if (auto const inside = wslTerminalCwd(folder); !inside.empty())
            shell = shell + Words { "--cd", inside };
        shell = shell + Words { "--", "bash", "-lc", command.posix };
        if (launchExternal(environment, Words { "wt.exe" } + shell, folder)
            || launchExternal(environment, shell, folder))
            return {};
        return fail("could not open a terminal (need Windows Terminal or wsl.exe)");
    }

    Words const shell { "powershell.exe", "-NoExit", "-Command", command.powershell };
    Words terminal { "wt.exe" };
    if (auto const workdir = windowsChildWorkdir(folder); !workdir.empty())
        terminal = terminal + Words { "-d", workdir };
    if (launchExternal(environment, terminal + shell, folder) || launchExternal(environment, shell, folder))
        return {};
    return startInFolder(
        environment, { "x-terminal-emulator", "-e", "/bin/sh", "-c", command.posix }, text::trim(folder));
}

Result<> openExternalTerminal(
    ToolLauncher const& launcher, cliLaunchMode const& mode, std::string_view cli, std::string_view folder)
{
    return openTerminalWindow(
        launcher.environment(), mode, { posixLoginCommand(mode, cli), powershellLoginCommand(mode, cli) }, folder);
}

} // namespace zelvik::launch
