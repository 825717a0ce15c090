// The shell's native side as its pages see it: commands by name, with arguments and an answer in JSON.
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

// What the commands work on.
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
    // The tasks must be joined before this object goes.
    Commands(CommandTargets targets, Tasks& tasks)
        : targets_(std::move(targets))
        , tasks_(tasks)
    {
    }

    // JSON, or the text of a failure. Given once, from any thread, perhaps before dispatch_command() has returned.
    using Answer = std::function<void(Result<std::string>)>;

    // On the window's thread, which it never holds up: what can take long runs as a task, beside others. The arguments
    // are a JSON object; an empty text stands for a page that sent bytes in its place.
    void dispatch_command(Caller const&, std::string_view name, std::string arguments, Answer);

private:
    CommandTargets const targets_;
    Tasks& tasks_;
};

} // namespace zelvik
