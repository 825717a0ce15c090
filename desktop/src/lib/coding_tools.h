// Finds the coding tools Claude Code and Codex on this computer, and connects the bridge to them as their MCP server
// "zelvik". Each call may start processes and wait for them as long as they take: not for the window's thread.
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

    // Where the tool was found: {"claude_on_path", "wsl_available", "wsl_claude_on_path"}, and likewise for Codex. An
    // answer is given again for half a minute, unless it is to be refreshed.
    json::Value claude_detect(Context const&, bool force_refresh);
    json::Value codex_detect(Context const&, bool force_refresh);

    // Registers the bridge's program with the tool, in place of an earlier registration. The target is "host" or "wsl".
    // Answers what the tool printed; a failure's text is for the page as it stands.
    static Result<std::string> claude_wire_up(Context const&, std::string_view target, std::string const& bridge_path);
    static Result<std::string> codex_wire_up(Context const&, std::string_view target, std::string const& bridge_path);

private:
    struct Detection {
        SteadyTime time;
        json::Value answer;
    };
    json::Value detect(Context const&, CodingTool const&, bool force_refresh);

    Clock& clock_;
    std::mutex detections_lock_; // guards detections_; never held while a process runs
    std::map<CodingTool const*, Detection> detections_;
};

} // namespace zelvik
