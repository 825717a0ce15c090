// A coding tool of this computer, wherever it is now: an update moves it, and may hide it for a moment.
#pragma once

#include "launch/managed_setup.h"
#include "providers/tool_services.h"

namespace zelvik::providers {

class InstalledTool final : public launch::managedSetupProbe {
public:
    InstalledTool(ToolServices&, std::string cli);

    launch::managedSetupStatus Status(Context const&) override;

    launch::managedExecutable executable() { return find()->setup.executable; }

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

    std::shared_ptr<Found const> find();

    ToolServices& services_;
    std::string const cli_;
    std::mutex mutex_; // held while the tool is looked for, which takes seconds until it is found; guards what follows
    std::shared_ptr<Found const> found_;
    SteadyTime lookedAt_;
};

} // namespace zelvik::providers
