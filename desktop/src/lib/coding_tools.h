// Finds the coding tools Claude Code and Codex on this computer, and connects the bridge to them as their MCP server
// "zelvik". Each call may start processes and wait for them as long as they take: not for the window's thread.
#pragma once

#include "base/clock.h"
#include "base/json.h"
#include "platform/child_process.h"

#include <map>
#include <mutex>
#include <optional>

namespace zelvik {

class CodingTools {
public:
    using Run = std::function<Result<Output>(Context const&, Command const&)>;

    explicit CodingTools(Clock& clock = systemClock(), Run run = run_program)
        : clock_(clock)
        , run_(std::move(run))
    {
    }

    // Where the tool was found: {"claude_on_path", "wsl_available", "wsl_claude_on_path"}, and likewise for Codex. An
    // answer is given again for half a minute, unless it is to be refreshed.
    json::Value claude_detect(Context const&, bool force_refresh);
    json::Value codex_detect(Context const&, bool force_refresh);

    // Registers the bridge's program with the tool, in place of an earlier registration. The target is "host" or "wsl".
    // Answers what the tool printed; a failure's text is for the page as it stands.
    Result<std::string> claude_wire_up(Context const&, std::string_view target, std::string const& bridge_path) const;
    Result<std::string> codex_wire_up(Context const&, std::string_view target, std::string const& bridge_path) const;

private:
    struct Tool;
    static Tool const claude;
    static Tool const codex;
    static Result<Output> run_program(Context const& context, Command const& command) { return run(context, command); }

    json::Value detect(Context const&, Tool const&, bool force_refresh);
    Result<std::string> wire_up(
        Context const&, Tool const&, std::string_view target, std::string const& bridge_path) const;

    std::optional<std::string> find_claude_cli(Context const&) const;
    std::optional<std::string> find_codex_cli(Context const&) const;
    bool wsl_is_available(Context const&) const;
    Result<Output> run_cli_hidden(Context const&, std::string const& program, std::vector<std::string> arguments) const;
    bool cli_runs_ok(Context const&, std::string const& program) const;

    Clock& clock_;
    Run const run_;

    struct Detection {
        SteadyTime time;
        json::Value answer;
    };
    std::mutex detections_lock_; // guards detections_; never held while a process runs
    std::map<Tool const*, Detection> detections_;
};

} // namespace zelvik
