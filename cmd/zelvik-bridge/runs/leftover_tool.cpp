#include "runs/leftover_tool.h"

#include "platform/child_process.h"

#include <algorithm>

namespace zelvik::runs {

std::vector<std::string> toolMarks(std::string const& runID, std::string const& folder)
{
    return { "ZELVIK_RUN_ID=" + runID, "PWD=" + folder };
}

void killLeftoverTool(RunRecord const& run)
{
    auto const processes = ownProcesses();
    std::vector<ProcessInfo> tools;
    std::ranges::copy_if(processes, std::back_inserter(tools), [&](ProcessInfo const& process) {
        // Another installation may have a run with the same id, but not the same folder.
        return environmentOf(process.id, "ZELVIK_RUN_ID") == run.ID && environmentOf(process.id, "PWD") == run.runDir();
    });
    auto const belongsToBridge = [&](ProcessInfo const& tool) {
        auto const parent = std::ranges::find(processes, tool.parent, &ProcessInfo::id);
        return parent != processes.end() && parent->program.filename().native().starts_with("zelvik-bridge");
    };
    if (std::ranges::any_of(tools, belongsToBridge))
        return;
    for (auto const& tool : tools)
        killProcessTree(tool.id);
}

} // namespace zelvik::runs
