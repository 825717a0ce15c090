// A coding tool of this computer. It is looked for when it is first needed, which takes seconds, and then never again:
// a tool that is installed later needs a new object.
#pragma once

#include "base/lazy.h"
#include "launch/managed_setup.h"
#include "providers/tool_services.h"

namespace zelvik::providers {

class InstalledTool final : public launch::managedSetupProbe {
public:
    InstalledTool(ToolServices&, std::string cli);

    launch::managedSetupStatus Status(Context const&) override;

    launch::managedExecutable const& executable() { return found_.get()->setup.executable; }

    // Runs the tool with its private environment. An empty folder means the bridge's own.
    Result<Command> command(
        std::vector<std::string> arguments, Path const& folder, launch::EnvironmentAdditions const& additions = {});

    // A path as the tool sees it.
    std::string pathFor(Path const& path) { return launch::cliExecutablePath(executable().Mode, path.string()); }

private:
    struct Found {
        launch::ManagedSetup setup;
        std::unique_ptr<launch::managedSetupProbe> probe;
    };

    ToolServices& services_;
    Lazy<Found> found_;
};

} // namespace zelvik::providers
