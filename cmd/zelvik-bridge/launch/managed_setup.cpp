#include "launch/managed_setup.h"

#include "base/text.h"
#include "launch/external_terminal.h"
#include "launch/quoting.h"

namespace zelvik::launch {

Result<ManagedSetup> managedCLISetup(
    Context const& context, ToolLauncher& launcher, Path const& localDataFolder, std::string_view cli)
{
    if (localDataFolder.empty())
        return fail("desktop provider setup is unavailable");
    auto const root = localDataFolder / "ai-runtime" / "providers";
    if (cli == "claude")
        return ManagedSetup { resolveManagedCLIExecutable(context, launcher, cli) };
    if (cli == "codex")
        return ManagedSetup { resolveManagedCLIExecutable(context, launcher, cli), {}, { "login" } };
    if (cli == "cursor") {
        auto const home = root / "cursor" / "home";
        return ManagedSetup { resolveManagedCLIExecutable(context, launcher, cli),
            { { "HOME", home }, { "XDG_CONFIG_HOME", home / ".config" },
                { "XDG_DATA_HOME", home / ".local" / "share" } },
            { "login" } };
    }
    if (cli == "opencode") {
        auto const folder = root / "opencode";
        return ManagedSetup { resolveManagedCLIExecutable(context, launcher, cli),
            { { "OPENCODE_CONFIG_DIR", folder / "config" }, { "XDG_DATA_HOME", folder / "data" },
                { "XDG_CACHE_HOME", folder / "cache" } },
            { "auth", "login" } };
    }
    return fail("desktop provider setup is unsupported");
}

managedSetupStatus managedCLISetupStatus(
    Context const& context, ToolLauncher& launcher, Path const& localDataFolder, std::string_view cli)
{
    auto setup = managedCLISetup(context, launcher, localDataFolder, cli);
    if (!setup)
        return { .Message = "Provider setup is unavailable" };
    return newManagedSetupProbe(launcher, std::move(setup->executable), std::move(setup->environment))->Status(context);
}

Result<> openManagedProviderLogin(ToolLauncher const& launcher, std::vector<std::string> const& signInArgs,
    EnvironmentAdditions const& additions, std::string_view folder, managedExecutable const& tool)
{
    auto const& mode = tool.Mode;
    auto const program = mode.viaWSL
        ? text::firstNonBlank({ mode.binOverride, cliBinary(tool.CLI) })
        : text::firstNonBlank({ mode.binOverride, mode.hostPath, tool.Path, cliBinary(tool.CLI) });

    TerminalCommand command { .posix = "env" };
    for (auto const& [name, value] : additions) {
        command.posix += " " + posixQuote(fmt::format("{}={}", name, cliExecutablePath(mode, value)));
        command.powershell += fmt::format("$env:{}={}; ", name, powershellQuote(value));
    }
    command.posix += " " + posixQuote(program);
    command.powershell += "& " + powershellQuote(program);
    for (auto const& argument : signInArgs) {
        command.posix += " " + posixQuote(argument);
        command.powershell += " " + powershellQuote(argument);
    }
    command.posix += R"(; status=$?; echo; printf 'Press Enter to close... '; read _; exit "$status")";

    auto opened = openTerminalWindow(launcher.environment(), mode, command, folder);
    if (!opened && mode.viaWSL)
        return fail("could not open a terminal for provider sign-in");
    return opened;
}

} // namespace zelvik::launch
