#include "lib/bridge/stray_processes.h"

#include "platform/child_process.h"
#include "platform/system.h"

#include <algorithm>
#include <array>

namespace zelvik {

namespace {

// The same installation may be running for other home folders, each with its own bridge.
bool has_our_home(int process)
{
    return std::ranges::all_of(std::array { "HOME", "APPDATA", "LOCALAPPDATA" },
        [&](char const* name) { return environmentOf(process, name) == environment(name); });
}

bool is_inside(Path const& program, std::string const& folder)
{
    return !folder.empty() && program.native().starts_with(folder + "/");
}

// A bridge's children inherit its folder variables, wherever their executable is.
bool is_our_model_server(ProcessInfo const& process, BridgeFolders const& folders)
{
    auto const name = process.program.filename();
    if (name != "llama-server" && name != "whisper-server")
        return false;
    return is_inside(process.program, folders.llama_dir) || is_inside(process.program, folders.whisper_dir)
        || (!folders.llama_dir.empty() && environmentOf(process.id, "LLAMA_DIR") == folders.llama_dir);
}

// Checks all ancestors: a server may have been started by a launcher or by another server.
bool descends_from(Path const& program, ProcessInfo const& process, std::vector<ProcessInfo> const& processes)
{
    int parent = process.parent;
    for (auto steps = processes.size(); steps > 0; --steps) { // bounded: a non-atomic snapshot may have a cycle
        auto const ancestor = std::ranges::find(processes, parent, &ProcessInfo::id);
        if (ancestor == processes.end())
            return false;
        if (ancestor->program == program)
            return true;
        parent = ancestor->parent;
    }
    return false;
}

} // namespace

void kill_stray_bridges(Path const& bridge)
{
    for (auto const& process : ownProcesses()) {
        if (process.program == bridge && std::ranges::count(argumentsOf(process.id), "daemon") > 0
            && has_our_home(process.id))
            killProcessTree(process.id);
    }
}

void kill_stray_model_servers(Path const& bridge, BridgeFolders const& folders)
{
    auto const processes = ownProcesses();
    for (auto const& process : processes) {
        if (is_our_model_server(process, folders) && !descends_from(bridge, process, processes)
            && has_our_home(process.id))
            killProcessTree(process.id);
    }
}

} // namespace zelvik
