// Detects Claude Code and Codex and registers the bridge with them as the MCP server "zelvik". Calls wait for child
// processes without a timeout: don't make them on the UI thread.
#pragma once

#include "base/clock.h"
#include "base/json.h"

#include <map>
#include <mutex>

namespace zelvik {

struct CodingTool;

class CodingTools {
public:
    explicit CodingTools(Clock& clock = systemClock())
        : clock_(clock)
    {
    }

    // Returns {"claude_on_path", "wsl_available", "wsl_claude_on_path"}, and likewise for Codex. Results are cached for
    // 30 s unless `force_refresh` is set.
    json::Value claude_detect(Context const&, bool force_refresh);
    json::Value codex_detect(Context const&, bool force_refresh);

    // Registers the bridge with the tool, replacing an earlier registration. The target is "host" or "wsl". Returns the
    // tool's output. Error texts are returned to the page unchanged.
    static Result<std::string> claude_wire_up(Context const&, std::string_view target, std::string const& bridge_path);
    static Result<std::string> codex_wire_up(Context const&, std::string_view target, std::string const& bridge_path);

    // Whether the tool has this bridge as its MCP server "zelvik". Claude Code also starts the bridge to find out,
    // which takes some seconds.
    static Result<bool> claude_is_wired_up(Context const&, std::string_view target, std::string const& bridge_path);
    static Result<bool> codex_is_wired_up(Context const&, std::string_view target, std::string const& bridge_path);

private:
    struct Detection {
        SteadyTime time;
        json::Value result;
    };
    json::Value detect(Context const&, CodingTool const&, bool force_refresh);

    Clock& clock_;
    std::mutex detections_lock_; // guards detections_; never held while a process runs
    std::map<CodingTool const*, Detection> detections_;
};

} // namespace zelvik
