#include "providers/installed_tool.h"

namespace zelvik::providers {

InstalledTool::InstalledTool(ToolServices& services, std::string cli)
    : services_(services)
    , found_([&services, cli = std::move(cli)] {
        // Not the context of whoever asks first: the result is kept.
        auto setup
            = launch::managedCLISetup(services.lifetime, services.launcher, services.localDataFolder, cli).value();
        auto probe
            = launch::newManagedSetupProbe(services.launcher, setup.executable, setup.environment, services.clock);
        return std::make_shared<Found>(Found { std::move(setup), std::move(probe) });
    })
{
}

launch::managedSetupStatus InstalledTool::Status(Context const& context)
{
    return found_.get()->probe->Status(context);
}

Result<Command> InstalledTool::command(
    std::vector<std::string> arguments, Path const& folder, launch::EnvironmentAdditions const& additions)
{
    auto environment = additions;
    environment.merge(launch::EnvironmentAdditions(found_.get()->setup.environment));
    return launch::managedCLICommandIn(
        services_.launcher, std::move(arguments), environment, folder.string(), executable());
}

} // namespace zelvik::providers
