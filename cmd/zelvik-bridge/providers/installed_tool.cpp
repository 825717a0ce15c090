#include "providers/installed_tool.h"

namespace zelvik::providers {

static constexpr auto retryInterval = std::chrono::seconds(3); // for a tool that was not found

InstalledTool::InstalledTool(ToolServices& services, std::string cli)
    : services_(services)
    , cli_(std::move(cli))
{
}

std::shared_ptr<InstalledTool::Found const> InstalledTool::find()
{
    std::lock_guard lock(mutex_);
    auto const now = services_.clock.steadyNow();
    if (found_ && !found_->setup.executable.Mode.found && now - lookedAt_ < retryInterval)
        return found_;
    // Not the context of whoever asks first: others use the result. The launcher remembers a tool that it has found.
    auto setup
        = launch::managedCLISetup(services_.lifetime, services_.launcher, services_.localDataFolder, cli_).value();
    lookedAt_ = services_.clock.steadyNow();
    if (!found_ || found_->setup.executable.Mode != setup.executable.Mode) {
        auto probe
            = launch::newManagedSetupProbe(services_.launcher, setup.executable, setup.environment, services_.clock);
        found_ = std::make_shared<Found const>(std::move(setup), std::move(probe));
    }
    return found_;
}

launch::managedSetupStatus InstalledTool::Status(Context const& context)
{
    return find()->probe->Status(context);
}

Result<Command> InstalledTool::command(
    std::vector<std::string> arguments, Path const& folder, launch::EnvironmentAdditions const& additions)
{
    auto environment = additions;
    environment.merge(launch::EnvironmentAdditions(find()->setup.environment));
    return launch::managedCLICommandIn(
        services_.launcher, std::move(arguments), environment, folder.string(), executable());
}

} // namespace zelvik::providers
