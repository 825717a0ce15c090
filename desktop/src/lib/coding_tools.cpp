#include "lib/coding_tools.h"

#include "base/text.h"
#include "common/exit_code.h"
#include "platform/system.h"

#include <algorithm>

namespace zelvik {

struct CodingTool {
    std::string name;  // the command name
    std::string title; // the display name
    std::string not_found_message;
    std::optional<std::string> (*find)(Context const&); // the executable, if it is installed
    std::vector<std::string> scope_arguments;           // for "mcp add" and "mcp remove"
};

namespace {

using namespace std::chrono_literals;

constexpr Duration DETECTION_CACHE_LIFETIME = 30s;

using Arguments = std::vector<std::string>;

Result<Output> run_cli_hidden(Context const& context, std::string const& program, Arguments arguments)
{
    auto const extension = text::toLower(Path(program).extension().native());
    if (extension != ".cmd" && extension != ".bat")
        return run(context, { .program = program, .arguments = std::move(arguments) });
    // cmd.exe interprets its metacharacters even inside quotes, which would allow command injection.
    for (auto const& argument : arguments) {
        if (argument.find_first_of("&|<>^%\"\r\n") != std::string::npos)
            return fail("cmd.exe can't be given {}", text::quote(argument));
    }
    arguments.insert(arguments.begin(), { "/c", program });
    return run(context, { .program = "cmd.exe", .arguments = std::move(arguments) });
}

bool succeeds(Context const& context, std::string const& program, Arguments arguments)
{
    auto const output = run_cli_hidden(context, program, std::move(arguments));
    return output && output->exit.succeeded();
}

bool cli_runs_ok(Context const& context, std::string const& program)
{
    return succeeds(context, program, { "--version" });
}

bool wsl_is_available(Context const& context)
{
    return succeeds(context, "wsl.exe", { "--list", "--quiet" });
}

std::optional<std::string> first_that_runs(Context const& context, std::vector<Path> const& candidates)
{
    auto const found
        = std::ranges::find_if(candidates, [&](Path const& candidate) { return cli_runs_ok(context, candidate); });
    return found == candidates.end() ? std::nullopt : std::optional<std::string>(*found);
}

std::optional<std::string> find_claude_cli(Context const& context)
{
    std::vector<Path> candidates { "claude" };
    if (Path const app_data = environment("APPDATA"); !app_data.empty()) {
        for (auto const name : { "claude.cmd", "claude.exe" })
            candidates.push_back(app_data / "npm" / name);
    }
    return first_that_runs(context, candidates);
}

// The standalone installer keeps each version in its own folder. Sorted newest first.
std::vector<Path> installed_codex_programs()
{
    Path const local_data = environment("LOCALAPPDATA");
    if (local_data.empty())
        return {};
    Path const folder = local_data / "Programs/OpenAI/Codex/bin";
    std::vector<Path> programs { folder / "codex.exe" };
    std::error_code ignored;
    for (std::filesystem::directory_iterator entry(folder, ignored), end; entry != end; entry.increment(ignored)) {
        if (entry->is_directory(ignored) && !entry->is_symlink(ignored))
            programs.push_back(entry->path() / "codex.exe");
    }
    std::erase_if(programs, [&](Path const& program) { return !std::filesystem::is_regular_file(program, ignored); });
    std::ranges::stable_sort(programs, std::greater(),
        [&](Path const& program) { return std::filesystem::last_write_time(program, ignored); });
    return programs;
}

std::optional<std::string> find_codex_cli(Context const& context)
{
    if (cli_runs_ok(context, "codex"))
        return "codex";
    return first_that_runs(context, installed_codex_programs());
}

// Without "--scope user", Claude Code registers the server for the current working directory only.
CodingTool const claude { "claude", "Claude",
    "Zelvik could not find the Claude command. Install or update Claude Code, then choose Check again.",
    find_claude_cli, { "--scope", "user" } };
CodingTool const codex { "codex", "Codex",
    "Zelvik could not find the standalone Codex CLI. Install or update the Codex CLI, then choose Check again.",
    find_codex_cli };

Result<std::string> to_wsl_path(std::string const& path)
{
    auto const drive = text::toLower(path.substr(0, 1));
    if (path.size() < 3 || drive < "a" || drive > "z" || path.compare(1, 2, ":\\") != 0)
        return fail("path must start with a drive letter and backslash (e.g. C:\\): {}", path);
    return "/mnt/" + drive + "/" + text::replaceAll(path.substr(3), "\\", "/");
}

Result<std::string> cli_output_result(Output const& output, CodingTool const& tool)
{
    if (output.exit.succeeded())
        return std::string(text::trim(text::toValidUtf8(output.out + output.err)));
    for (auto const& printed : { output.err, output.out }) {
        if (auto const reason = text::toValidUtf8(printed); !text::trim(reason).empty())
            return fail("{}", text::trim(reason));
    }
    return fail("{} mcp add failed (exit code {})", tool.name, exit_code_text(exit_code(output.exit)));
}

// `program` followed by `prefix` is the command line that starts the tool.
Result<std::string> register_bridge(Context const& context, CodingTool const& tool, std::string const& program,
    Arguments const& prefix, std::string const& bridge_path, std::string_view spawn_error_prefix)
{
    auto const mcp = [&](std::string const& subcommand, Arguments const& more) {
        Arguments arguments = prefix;
        arguments.insert(arguments.end(), { "mcp", subcommand });
        arguments.insert(arguments.end(), tool.scope_arguments.begin(), tool.scope_arguments.end());
        arguments.insert(arguments.end(), more.begin(), more.end());
        return run_cli_hidden(context, program, std::move(arguments));
    };
    (void)mcp("remove", { "zelvik" });
    return cli_output_result(
        TRY(within(spawn_error_prefix, mcp("add", { "zelvik", "--", bridge_path, "--mode", "stdio" }))), tool);
}

Result<std::string> wire_up(
    Context const& context, CodingTool const& tool, std::string_view target, std::string const& bridge_path)
{
    if (text::trim(bridge_path).empty())
        return fail("bridge_path is empty");
    if (target == "wsl")
        return register_bridge(
            context, tool, "wsl.exe", { "--", tool.name }, TRY(to_wsl_path(bridge_path)), "failed to spawn wsl.exe");
    if (target != "host")
        return fail("unknown target: {}", target);
    auto const program = tool.find(context);
    if (!program)
        return fail("{}", tool.not_found_message);
    return register_bridge(context, tool, *program, {}, bridge_path, "Zelvik could not start " + tool.title);
}

} // namespace

json::Value CodingTools::detect(Context const& context, CodingTool const& tool, bool force_refresh)
{
    if (!force_refresh) {
        std::lock_guard const lock(detections_lock_);
        auto const cached = detections_.find(&tool);
        if (cached != detections_.end() && clock_.steadyNow() - cached->second.time < DETECTION_CACHE_LIFETIME)
            return cached->second.result;
    }
    bool const on_path = tool.find(context).has_value();
    bool const wsl_available = wsl_is_available(context);
    bool const on_path_in_wsl = wsl_available && succeeds(context, "wsl.exe", { "--", tool.name, "--version" });
    json::Value const result = json::Object { { tool.name + "_on_path", on_path }, { "wsl_available", wsl_available },
        { "wsl_" + tool.name + "_on_path", on_path_in_wsl } };
    std::lock_guard const lock(detections_lock_);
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

} // namespace zelvik
