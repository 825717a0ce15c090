/*
 * Runs the command-line programs of two coding tools as child processes, directly or through
 * wsl.exe, and judges them by exit code and output. Detection looks for a working program on the
 * host, then asks WSL, and keeps the answer per tool in a map under a lock. Registration and its
 * check first turn target and bridge path into an Installation, then send "mcp" subcommands
 * through it. They don't use the map, so they need no detection before them.
 */
#include "lib/coding_tools.h"

#include "base/text.h"
#include "common/exit_code.h"
#include "services/codingtools/host_programs.h"

namespace zelvik {

// Exists as the two constants below, whose addresses are the keys of detections_. Pass them on by
// reference: a copy would be cached as another tool.
struct CodingTool {
    std::string name;  // the command name
    std::string title; // the display name
    std::string not_found_message;
    std::vector<std::string> scope_arguments; // for "mcp add" and "mcp remove"
};

namespace {

using namespace std::chrono_literals;
using codingtools::Environment;

constexpr Duration DETECTION_CACHE_LIFETIME = 30s;

using Arguments = std::vector<std::string>;

// A program that ran and failed is not an error here: it comes back as an Output with its exit,
// which the callers judge.
Result<Output> run_cli_hidden(Context const& context, std::string const& program, Arguments arguments)
{
    return run(context, TRY(codingtools::hostCommand(Environment::ofThisProcess(), program, std::move(arguments))));
}

// A program that can't be started counts as failed, so a missing wsl.exe reads as no WSL.
bool succeeds(Context const& context, std::string const& program, Arguments arguments)
{
    auto const output = run_cli_hidden(context, program, std::move(arguments));
    return output && output->exit.succeeded();
}

bool wsl_is_available(Context const& context)
{
    return succeeds(context, "wsl.exe", { "--list", "--quiet" });
}

// Gives an empty string if no working program is found; the callers test for that.
std::string find(Context const& context, CodingTool const& tool)
{
    return codingtools::findWorkingProgram(context, Environment::ofThisProcess(), tool.name);
}

// Without "--scope user", Claude Code registers the server for the current working directory only.
CodingTool const claude { "claude", "Claude",
    "Zelvik could not find the Claude command. Install or update Claude Code, then choose Check again.",
    { "--scope", "user" } };
// Without scope arguments the commands are plain, such as "codex mcp remove zelvik".
CodingTool const codex { "codex", "Codex",
    "Zelvik could not find the standalone Codex CLI. Install or update the Codex CLI, then choose Check again." };

// Turns D:\Apps\x.exe into /mnt/d/Apps/x.exe. A network path or one with a slash after the colon
// is refused.
Result<std::string> to_wsl_path(std::string const& path)
{
    auto const drive = text::toLower(path.substr(0, 1));
    // The length is tested first because compare() throws if its position lies beyond the end, as
    // it would for an empty path.
    if (path.size() < 3 || drive < "a" || drive > "z" || path.compare(1, 2, ":\\") != 0)
        return fail("path must start with a drive letter and backslash (e.g. C:\\): {}", path);
    return "/mnt/" + drive + "/" + text::replaceAll(path.substr(3), "\\", "/");
}

// Success gives what was printed, standard output before standard error, trimmed at both ends.
// After a failure the first of standard error and standard output that isn't blank becomes the
// error text; the exit code is the last resort.
Result<std::string> cli_output_result(Output const& output, CodingTool const& tool)
{
    if (output.exit.succeeded())
        return std::string(text::trim(text::toValidUtf8(output.out + output.err)));
    for (auto const& printed : { output.err, output.out }) {
        // The text goes in as an argument, since braces in it would count as placeholders in a
        // format string.
        if (auto const reason = text::toValidUtf8(printed); !text::trim(reason).empty())
            return fail("{}", text::trim(reason));
    }
    return fail("{} mcp add failed (exit code {})", tool.name, exit_code_text(exit_code(output.exit)));
}

// A tool on this computer or inside WSL, and the bridge as the tool sees it.
struct Installation {
    // A reference, so the tool must outlive this object, as the two constants do.
    CodingTool const& tool;
    std::string program; // followed by `prefix`, this starts the tool
    // Empty on the host. For WSL, where `program` is wsl.exe, it is "--" and the tool's name.
    Arguments prefix;
    std::string bridge_path;
    std::string spawn_error_prefix;

    Result<Output> mcp(Context const& context, std::string const& subcommand, Arguments const& more) const
    {
        // With "get" and "zelvik", Codex in WSL is run as: wsl.exe -- codex mcp get zelvik.
        Arguments arguments = prefix;
        arguments.insert(arguments.end(), { "mcp", subcommand });
        arguments.insert(arguments.end(), more.begin(), more.end());
        return within(spawn_error_prefix, run_cli_hidden(context, program, std::move(arguments)));
    }
};

// The path is tested for blankness before the target, so a call wrong in both reports the path. In
// WSL the tool isn't looked for here; its absence shows in the commands that follow.
Result<Installation> find_installation(
    Context const& context, CodingTool const& tool, std::string_view target, std::string const& bridge_path)
{
    if (text::trim(bridge_path).empty())
        return fail("bridge_path is empty");
    if (target == "wsl") {
        auto path = TRY(to_wsl_path(bridge_path));
        return Installation { tool, "wsl.exe", { "--", tool.name }, std::move(path), "failed to spawn wsl.exe" };
    }
    if (target != "host")
        return fail("unknown target: {}", target);
    auto const program = find(context, tool);
    if (program.empty())
        return fail("{}", tool.not_found_message);
    return Installation { tool, program, {}, bridge_path, "Zelvik could not start " + tool.title };
}

// Removes before it adds, in the same scope, so that an earlier registration gives way to the new
// path. The outcome of the removal is dropped because it may fail just for want of a registration;
// a program that can't be started fails again in the add, which reports it.
Result<std::string> wire_up(
    Context const& context, CodingTool const& tool, std::string_view target, std::string const& bridge_path)
{
    auto const installation = TRY(find_installation(context, tool, target, bridge_path));
    auto const in_scope = [&](Arguments const& more) {
        Arguments arguments = tool.scope_arguments;
        arguments.insert(arguments.end(), more.begin(), more.end());
        return arguments;
    };
    (void)installation.mcp(context, "remove", in_scope({ "zelvik" }));
    // What follows "--" is the command for starting the bridge, so "--mode stdio" is meant for the
    // bridge and not for the tool.
    return cli_output_result(TRY(installation.mcp(context, "add",
                                 in_scope({ "zelvik", "--", installation.bridge_path, "--mode", "stdio" }))),
        tool);
}

// False covers a tool that knows no such server, as its "get" then exits with a failure; an error
// means that the tool couldn't be asked. For WSL the path searched for is the translated one.
Result<bool> is_wired_up(
    Context const& context, CodingTool const& tool, std::string_view target, std::string const& bridge_path)
{
    auto const installation = TRY(find_installation(context, tool, target, bridge_path));
    auto const server = TRY(installation.mcp(context, "get", { "zelvik" }));
    // Another path is that of an earlier installation.
    return server.exit.succeeded() && server.out.contains(installation.bridge_path)
        && !server.out.contains("Failed to connect");
}

} // namespace

// Locks once to look and once to store, with the processes in between. Two calls that both miss
// the cache therefore both run the programs, and the later result stays.
json::Value CodingTools::detect(Context const& context, CodingTool const& tool, bool force_refresh)
{
    if (!force_refresh) {
        std::lock_guard const lock(detections_lock_);
        auto const cached = detections_.find(&tool);
        // Strictly less: an entry still counts after 29.999 s but not after 30 s.
        if (cached != detections_.end() && clock_.steadyNow() - cached->second.time < DETECTION_CACHE_LIFETIME)
            return cached->second.result;
    }
    bool const on_path = !find(context, tool).empty();
    bool const wsl_available = wsl_is_available(context);
    // Without WSL the second question is skipped, so wsl.exe is asked once at most.
    bool const on_path_in_wsl = wsl_available && succeeds(context, "wsl.exe", { "--", tool.name, "--version" });
    json::Value const result = json::Object { { tool.name + "_on_path", on_path }, { "wsl_available", wsl_available },
        { "wsl_" + tool.name + "_on_path", on_path_in_wsl } };
    std::lock_guard const lock(detections_lock_);
    // The age counts from the end of the detection, however long the programs took.
    detections_[&tool] = { clock_.steadyNow(), result };
    return result;
}

json::Value CodingTools::claude_detect(Context const& context, bool force_refresh)
{
    return detect(context, claude, force_refresh);
}

json::Value CodingTools::codex_detect(Context const& context, bool force_refresh)
{
    return detect(context, codex, force_refresh);
}

// Looks for the program anew instead of asking the cache, so a tool installed a moment ago is
// found even while claude_detect() still reports it missing.
Result<std::string> CodingTools::claude_wire_up(
    Context const& context, std::string_view target, std::string const& bridge_path)
{
    return wire_up(context, claude, target, bridge_path);
}

Result<std::string> CodingTools::codex_wire_up(
    Context const& context, std::string_view target, std::string const& bridge_path)
{
    return wire_up(context, codex, target, bridge_path);
}

Result<bool> CodingTools::claude_is_wired_up(
    Context const& context, std::string_view target, std::string const& bridge_path)
{
    return is_wired_up(context, claude, target, bridge_path);
}

Result<bool> CodingTools::codex_is_wired_up(
    Context const& context, std::string_view target, std::string const& bridge_path)
{
    return is_wired_up(context, codex, target, bridge_path);
}

} // namespace zelvik
