// Dispatches the commands that pages call. Arguments and results are JSON.
#pragma once

#include "base/tasks.h"
#include "common/access_list.h"
#include "platform/files.h"

namespace zelvik {

class BridgeCommands;
class CaptureSupervisor;
class CodingTools;
class Desktop;
class PendingDeepLink;
class ShellWindow;
class UpdateFlow;
class WebBundles;

// The objects that commands operate on.
struct CommandTargets {
    ShellWindow& window;
    Desktop& desktop;
    BridgeCommands const& bridge;
    CodingTools& coding_tools;
    UpdateFlow& updates;
    CaptureSupervisor& capture;
    WebBundles& web_bundles;
    PendingDeepLink& deep_link;
    Result<Path> bridge_config;
};

class Commands {
public:
    // Join the tasks before destroying this object.
    Commands(CommandTargets targets, Tasks& tasks)
        : targets_(std::move(targets))
        , tasks_(tasks)
    {
    }

    // Receives the JSON result or the error. Called once, on any thread, possibly before dispatch_command() returns.
    using ResultCallback = std::function<void(Result<std::string>)>;

    // Call on the UI thread. Never blocks: slow commands run as concurrent tasks. `arguments` is a JSON object, or
    // empty if the page sent a binary payload.
    void dispatch_command(Caller const&, std::string_view name, std::string arguments, ResultCallback);

private:
    CommandTargets const targets_;
    Tasks& tasks_;
};

} // namespace zelvik
