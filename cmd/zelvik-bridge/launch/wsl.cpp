/*
 * Asks questions of WSL by running wsl.exe with a time limit. A question about a distribution is a
 * shell command that wslLoginArgv() wraps and wslProbe() runs; the exit status is the answer, and
 * failures go to the log. Listing the distributions bypasses the probe and logs nothing.
 */
#include "launch/wsl.h"

#include "base/text.h"
#include "core/console_log.h"
#include "launch/quoting.h"
#include "launch/tools_path.h"

namespace zelvik::launch {

using namespace std::chrono_literals;

std::string wslPath(std::string_view path)
{
    // Empty for an empty path, which the length check then turns away before path[1] and path[2]
    // are read. For "D:/p" this is "d" and the rest is "/p", which gives "/mnt/d/p".
    auto const drive = text::toLower(path.substr(0, 1));
    if (path.size() < 3 || drive < "a" || drive > "z" || path[1] != ':' || (path[2] != '\\' && path[2] != '/'))
        return std::string(path);
    return "/mnt/" + drive + text::replaceAll(std::string(path.substr(2)), "\\", "/");
}

std::vector<std::string> wslLoginArgv(Environment const& environment, std::string_view distro, std::string_view command)
{
    std::vector<std::string> arguments;
    if (!text::isBlank(distro))
        arguments = { "-d", std::string(distro) };
    // The export only affects the shell that runs it, so it has to be in the same line as the
    // command. "-c" takes that line as one argument.
    auto line = wslToolsShellPrefix(environment).append(command);
    arguments.insert(arguments.end(), { "--", "bash", "-lc", std::move(line) });
    return arguments;
}

WslProbeResult wslProbe(Context const& context, Environment const& environment, Log& log, std::string_view label,
    std::vector<std::string> arguments, ProbeOutput kind)
{
    auto const ran = run(context.withTimeout(8s), environment.command("wsl.exe", std::move(arguments)));
    // Only a missing wsl.exe is passed over silently. A timeout or another error goes on to the
    // log with its text.
    if (!ran && ran.error().is(Cause::NotFound))
        return {};
    auto const output = ran ? std::string(text::trim(ran->out + ran->err)) : std::string();
    if (ran && ran->exit.succeeded())
        return { true, output };
    auto line = fmt::format("[code-agent] wsl probe {} failed: {}", text::quote(label),
        ran ? fmt::format("exit status {}", ran->exit.status) : ran.error().text());
    if (kind == ProbeOutput::Logged)
        line += " | output: " + text::quote(text::abbreviate(output, 300));
    log.writeRaw(logLine("", systemClock().now(), line));
    return { false, output };
}

bool wslHasBinaryInDistro(
    Context const& context, Environment const& environment, Log& log, std::string_view program, std::string_view distro)
{
    // The command discards its own output, so the exit status alone answers. The quotes keep an
    // odd program name one word.
    return wslProbe(context, environment, log, fmt::format("which-{}", program),
        wslLoginArgv(environment, distro, fmt::format("command -v {} >/dev/null 2>&1", posixQuote(program))))
        .ok;
}

std::vector<std::string> wslDistros(Context const& context, Environment const& environment)
{
    auto listed = run(context.withTimeout(4s), environment.command("wsl.exe", { "--list", "--quiet" }));
    if (!listed || !listed->exit.succeeded())
        return {};
    std::erase(listed->out, '\0'); // it writes UTF-16
    std::vector<std::string> names;
    for (auto const line : text::split(listed->out, '\n')) {
        // Trimming removes the carriage return that is left at the end of each line.
        if (auto const name = text::trim(line); !name.empty())
            names.emplace_back(name);
    }
    return names;
}

} // namespace zelvik::launch
