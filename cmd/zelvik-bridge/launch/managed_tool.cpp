#include "launch/managed_tool.h"

#include "base/text.h"
#include "launch/quoting.h"
#include "launch/wsl.h"
#include "services/codingtools/host_programs.h"

namespace zelvik::launch {

Result<Path> resolveOpencodeBinary(Environment const& environment)
{
    auto const copies = codingtools::installedCopies(environment, "opencode");
    if (copies.empty())
        return fail(Error("opencode is not installed (set OPENCODE_DIR or put opencode on PATH)", Cause::NotFound));
    return copies.front();
}

managedExecutable resolveManagedCLIExecutable(Context const& context, ToolLauncher& launcher, std::string_view cli)
{
    auto const mode = launcher.resolveCLILaunch(context, cli);
    bool const isOverridden = !overridePath(launcher.currentDevEnv(), cli).empty();
    return { .CLI = std::string(cli),
        .Path = text::firstNonBlank({ mode.binOverride, mode.hostPath }),
        .Mode = mode,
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
        auto const program = posixQuote(text::firstNonBlank({ tool.Mode.binOverride, cliBinary(tool.CLI) }));
        auto const line = managedWSLCommandLine(tool.Mode, folder, additions, program, arguments);
        return launcher.environment().command("wsl.exe", wslLoginArgv(launcher.environment(), tool.Mode.distro, line));
    }
    auto command = TRY(launcher.cliCommandArgv(tool.Mode, ToolLauncher::Input::Piped, tool.CLI, std::move(arguments)));
    for (auto& entry : managedEnvList(additions))
        command.environment.push_back(std::move(entry));
    command.folder = text::trim(folder);
    return command;
}

} // namespace zelvik::launch
