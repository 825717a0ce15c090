#include "launch/tool_launcher.h"

#include "api/internal_secret.h"
#include "base/text.h"
#include "launch/quoting.h"
#include "launch/wsl.h"
#include "services/codingtools/host_programs.h"

namespace zelvik::launch {

namespace {

cliLaunchMode findOnHost(Context const& context, Environment const& environment, std::string const& program)
{
    auto path = codingtools::findWorkingProgram(context, environment, program);
    bool const found = !path.empty();
    return { .found = found, .hostPath = std::move(path) };
}

bool cliLaunchModeStillValid(cliLaunchMode const& mode)
{
    return mode.viaWSL || isFile(mode.binOverride.empty() ? mode.hostPath : mode.binOverride);
}

} // namespace

std::string cliBinary(std::string_view cli)
{
    if (cli == "cursor")
        return "cursor-agent";
    return text::isOneOf(cli, { "codex", "opencode" }) ? std::string(cli) : "claude";
}

std::string overridePath(DevEnvironment const& environment, std::string_view cli)
{
    auto const& path = cli == "codex" ? environment.CodexPath
        : cli == "cursor"             ? environment.CursorPath
        : cli == "opencode"           ? environment.OpenCodePath
                                      : environment.ClaudePath;
    return std::string(text::trim(path));
}

std::string cliNotFoundMessage(std::string_view cli)
{
    return fmt::format("{} CLI not found on PATH or in WSL. Install it and ensure it is signed in.", cliBinary(cli));
}

std::string cliExecutablePath(cliLaunchMode const& mode, std::string_view path)
{
    return mode.viaWSL ? wslPath(path) : std::string(path);
}

ToolLauncher::ToolLauncher(Log& log, Environment environment, DevEnvironment devEnv)
    : environment_(std::move(environment))
    , log_(log)
    , devEnv_(std::move(devEnv))
{
}

void ToolLauncher::setDevEnvOverride(DevEnvironment environment)
{
    {
        std::lock_guard lock(devEnvMu_);
        devEnv_ = std::move(environment);
    }
    resetCLILaunchCache();
}

DevEnvironment ToolLauncher::currentDevEnv() const
{
    std::lock_guard lock(devEnvMu_);
    return devEnv_;
}

void ToolLauncher::resetCLILaunchCache()
{
    std::lock_guard lock(cliLaunchMu_);
    cliLaunchCache_.clear();
    ++resets_;
}

cliLaunchMode ToolLauncher::resolveCLILaunch(Context const& context, std::string_view cli)
{
    auto const program = cliBinary(cli);
    std::unique_lock lock(cliLaunchMu_);
    if (auto const known = cliLaunchCache_.find(program); known != cliLaunchCache_.end()) {
        if (cliLaunchModeStillValid(known->second))
            return known->second;
        cliLaunchCache_.erase(known);
    }
    auto const resets = resets_;
    lock.unlock();

    auto const mode = discover(context, cli);

    lock.lock();
    if (mode.found && resets == resets_)
        cliLaunchCache_[program] = mode;
    return mode;
}

cliLaunchMode ToolLauncher::discover(Context const& context, std::string_view cli) const
{
    auto const program = cliBinary(cli);
    auto const devEnv = currentDevEnv();
    auto const path = overridePath(devEnv, cli);

    if (devEnv.Target.empty()) {
        if (auto const onHost = findOnHost(context, environment_, program); onHost.found)
            return onHost;
        if (wslHasBinaryInDistro(context, environment_, log_, program))
            return { .found = true, .viaWSL = true };
    } else if (devEnv.Target == "wsl") {
        if (!path.empty() || wslHasBinaryInDistro(context, environment_, log_, program, devEnv.Distro))
            return { .found = true, .viaWSL = true, .distro = devEnv.Distro, .binOverride = path };
    } else if (devEnv.Target == "host") {
        if (path.empty())
            return findOnHost(context, environment_, program);
        if (codingtools::programWorks(context, environment_, path))
            return { .found = true, .binOverride = path };
    }
    return {};
}

ToolLauncher::Diagnosis ToolLauncher::cliDiag(Context const& context, std::string_view cli)
{
    auto const mode = resolveCLILaunch(context, cli);
    if (mode.found) {
        return { true,
            mode.viaWSL                 ? "found in WSL"
                : mode.hostPath.empty() ? "found on PATH"
                                        : "found at " + mode.hostPath };
    }
    auto const program = cliBinary(cli);
    constexpr std::string_view script
        = R"sh(printf 'user=%s home=%s distro=%s ' "$(whoami)" "$HOME" "${{WSL_DISTRO_NAME:-?}}"; )sh"
          R"sh(if command -v {0} >/dev/null 2>&1; then echo "found=$(command -v {0})"; )sh"
          R"sh(else echo "MISSING (~/.local/bin/{1} exists=$([ -e "$HOME/.local/bin/{1}" ] && echo yes || echo no))"; fi)sh";
    auto const probe = wslProbe(context, environment_, log_, "diag-" + program,
        wslLoginArgv(environment_, currentDevEnv().Distro, fmt::format(script, posixQuote(program), program)));
    return { false,
        "wsl context: "
            + text::abbreviate(
                probe.output.empty() ? "wsl probe exited non-zero with no output (WSL not reachable)" : probe.output,
                280) };
}

Result<Command> ToolLauncher::cliCommandArgv(
    cliLaunchMode const& mode, Input input, std::string_view cli, std::vector<std::string> arguments) const
{
    if (mode.viaWSL) {
        auto line = "exec " + posixQuote(mode.binOverride.empty() ? cliBinary(cli) : mode.binOverride);
        for (auto const& argument : arguments)
            line += " " + posixQuote(argument);
        if (input == Input::None)
            line += " < /dev/null";
        return environment_.command("wsl.exe", wslLoginArgv(environment_, mode.distro, line));
    }
    auto const& program = mode.binOverride.empty() ? mode.hostPath : mode.binOverride;
    return codingtools::hostCommand(environment_, program.empty() ? cliBinary(cli) : program, std::move(arguments));
}

Result<Command> ToolLauncher::newCLICommandWithInput(
    Context const& context, std::string_view cli, std::vector<std::string> arguments, Input input)
{
    return cliCommandArgv(resolveCLILaunch(context, cli), input, cli, std::move(arguments));
}

std::vector<std::string> ToolLauncher::cliChildEnv(cliLaunchMode const& mode, std::vector<std::string> extra) const
{
    extra.push_back("ZELVIK_INTERNAL_SECRET=" + api::internalLoopbackSecret());
    auto entries = environment_.entries();
    entries.insert(entries.end(), extra.begin(), extra.end());
    if (!mode.viaWSL)
        return entries;

    // WSLENV names the variables that wsl.exe passes on.
    std::vector<std::string> names;
    if (auto const inherited = environment_.value("WSLENV"); !inherited.empty())
        names.push_back(inherited);
    for (std::string_view const entry : extra) {
        if (auto const nameEnd = entry.find('='); nameEnd != entry.npos && nameEnd > 0)
            names.emplace_back(entry.substr(0, nameEnd));
    }
    entries.push_back("WSLENV=" + text::join(names, ":"));
    return entries;
}

} // namespace zelvik::launch
