#include "launch/managed_tool.h"

#include "base/text.h"
#include "launch/quoting.h"
#include "launch/wsl.h"

#include <algorithm>

namespace zelvik::launch {

// The program is in the folder itself, in "active", or in a folder of its own in "active".
static Path stagedOpenCodeBinary(Path const& folder)
{
    auto const active = folder / "active";
    std::vector<Path> versions;
    std::error_code missing;
    for (std::filesystem::directory_iterator entry(active, missing), end; entry != end; entry.increment(missing))
        versions.push_back(entry->path());
    std::ranges::sort(versions, {}, &Path::native);

    versions.insert(versions.begin(), { active, folder });
    for (auto const& place : versions) {
        for (auto const* name : { "opencode.exe", "opencode" }) {
            if (isFile(place / name))
                return place / name;
        }
    }
    return {};
}

Result<Path> resolveOpencodeBinary(Environment const& environment)
{
    if (Path const folder = environment.value("OPENCODE_DIR"); !folder.empty()) {
        if (auto staged = stagedOpenCodeBinary(folder); !staged.empty())
            return staged;
    }
    for (auto const* name : { "opencode.exe", "opencode" }) {
        if (auto found = environment.findProgram(name))
            return *std::move(found);
    }
    return fail(Error("opencode is not installed (set OPENCODE_DIR or put opencode on PATH)", Cause::NotFound));
}

managedExecutable resolveManagedOpenCodeExecutable(Context const& context, ToolLauncher& launcher)
{
    managedExecutable executable { .CLI = "opencode" };
    if (!overridePath(launcher.currentDevEnv(), "opencode").empty())
        return resolveManagedCLIExecutable(context, launcher, "opencode");
    if (Path const folder = launcher.environment().value("OPENCODE_DIR"); !folder.empty()) {
        executable.Source = managedExecutableSource::ManagedStaged;
        executable.Path = stagedOpenCodeBinary(folder);
    } else {
        executable.Path = resolveOpencodeBinary(launcher.environment()).value_or("");
    }
    executable.Verified = !executable.Path.empty();
    executable.Mode = { .found = executable.Verified, .hostPath = executable.Path };
    return executable;
}

managedExecutable resolveManagedCLIExecutable(Context const& context, ToolLauncher& launcher, std::string_view cli)
{
    auto const mode = launcher.resolveCLILaunch(context, cli);
    bool const isOverridden = !overridePath(launcher.currentDevEnv(), cli).empty();
    return { .CLI = std::string(cli),
        .Path = firstManagedValue({ mode.binOverride, mode.hostPath }),
        .Mode = mode,
        .Source = isOverridden ? managedExecutableSource::ExternalOverride : managedExecutableSource::Discovered,
        .Verified = mode.found && !isOverridden };
}

std::string managedWSLCommandLine(cliLaunchMode const& mode, std::string_view folder,
    EnvironmentAdditions const& additions, std::string_view program, std::vector<std::string> const& arguments)
{
    std::string line;
    if (auto const path = cliExecutablePath(mode, text::trim(folder)); !path.empty())
        line = fmt::format("cd -- {} && ", posixQuote(path));
    line += "exec env";
    for (auto const& [name, value] : additions)
        line += " " + posixQuote(fmt::format("{}={}", name, cliExecutablePath(mode, value)));
    line.append(" ").append(program);
    for (auto const& argument : arguments)
        line += " " + posixQuote(argument);
    return line;
}

Result<Command> managedCLICommandIn(ToolLauncher const& launcher, std::vector<std::string> arguments,
    EnvironmentAdditions const& additions, std::string_view folder, managedExecutable const& tool)
{
    if (tool.Mode.viaWSL) {
        auto const program = posixQuote(firstManagedValue({ tool.Mode.binOverride, cliBinary(tool.CLI) }));
        auto const line = managedWSLCommandLine(tool.Mode, folder, additions, program, arguments);
        return launcher.environment().command("wsl.exe", wslLoginArgv(launcher.environment(), tool.Mode.distro, line));
    }
    auto command = TRY(launcher.cliCommandArgv(tool.Mode, ToolLauncher::Input::Piped, tool.CLI, std::move(arguments)));
    for (auto& entry : managedEnvList(additions))
        command.environment.push_back(std::move(entry));
    command.folder = text::trim(folder);
    return command;
}

std::string firstManagedValue(std::initializer_list<std::string_view> values)
{
    auto const* const first = std::ranges::find_if_not(values, text::isBlank);
    return first == values.end() ? std::string() : std::string(text::trim(*first));
}

} // namespace zelvik::launch
