#include "launch/setup_status.h"

#include "base/text.h"
#include "launch/claude_helper.h"
#include "services/airuntime/tool_versions.h"

#include <algorithm>

namespace zelvik::launch {

using namespace std::chrono_literals;

namespace {

// How a tool tells whether the user is signed in.
struct StatusCommand {
    std::string_view cli;
    std::vector<std::string> arguments;
    bool requireOutput = false;
};

StatusCommand statusCommandOf(std::string_view cli)
{
    if (cli == "codex")
        return { cli, { "login", "status" } };
    if (cli == "cursor")
        return { cli, { "status" } };
    if (cli == "opencode")
        return { cli, { "auth", "list" }, true };
    return { cli, { "auth", "status" } };
}

bool reportsSignedOut(std::string_view output)
{
    auto const lower = text::toLower(output);
    for (std::string_view const phrase :
        { "not authenticated", "not logged in", "login required", "no credentials", "0 credentials" }) {
        for (auto at = lower.find(phrase); at != std::string::npos; at = lower.find(phrase, at + 1)) {
            bool const isPartOfNumber = phrase[0] == '0' && at > 0 && lower[at - 1] >= '0' && lower[at - 1] <= '9';
            if (!isPartOfNumber)
                return true;
        }
    }
    return false;
}

} // namespace

Result<std::string> defaultManagedCommandRunner(Context const& context, Command const& command)
{
    auto const ran = TRY(run(context, command, 64 << 10));
    if (!ran.exit.succeeded())
        return fail("exit status {}", ran.exit.status);
    return std::string(text::trim(ran.out + ran.err));
}

cliManagedSetupProbe::cliManagedSetupProbe(
    ToolLauncher const& launcher, Settings settings, Clock const& clock, managedCommandRunner runner)
    : launcher_(launcher)
    , settings_(std::move(settings))
    , clock_(clock)
    , runner_(std::move(runner))
{
}

managedSetupStatus cliManagedSetupProbe::Status(Context const& context)
{
    {
        std::lock_guard lock(mu_);
        if (cachedAt_ && clock_.steadyNow() - *cachedAt_ < 3s)
            return cached_;
    }
    auto const& tool = settings_.executable;
    managedSetupStatus status { .Verified = tool.Verified };
    if (text::isBlank(tool.Path) && !tool.Mode.found) {
        status.Message = "CLI is not installed";
        return cache(status);
    }

    auto const version = runTool(context, settings_.versionArg, 8s);
    if (!version) {
        // The answer for a caller that gave up says nothing about the tool.
        status.Message = context.ended() ? "CLI version check did not finish in time" : "CLI version check failed";
        return context.ended() ? status : cache(status);
    }
    status.Installed = true;
    status.Version = airuntime::extractCLIField(*version);
    if (airuntime::newerVersion(settings_.latest, status.Version))
        status.UpdateAvailable = settings_.latest;
    if (settings_.statusArg.empty()) {
        status.Authenticated = true;
        return cache(status);
    }

    auto const signIn = runTool(context, settings_.statusArg, 10s);
    status.Authenticated = signIn && !reportsSignedOut(*signIn) && !(settings_.requireAuthOutput && signIn->empty());
    if (context.ended()) {
        status.Message = "CLI authentication check did not finish in time";
        return status;
    }
    if (!status.Authenticated)
        status.Message = "CLI authentication is required";
    return cache(status);
}

managedSetupStatus cliManagedSetupProbe::cache(managedSetupStatus status)
{
    std::lock_guard lock(mu_);
    cachedAt_ = clock_.steadyNow();
    cached_ = status;
    return status;
}

Result<std::string> cliManagedSetupProbe::runTool(
    Context const& context, std::vector<std::string> const& arguments, Duration timeout) const
{
    auto const command = TRY(managedCLICommandIn(launcher_, arguments, settings_.homeEnv, {}, settings_.executable));
    return runner_(context.withTimeout(timeout), command);
}

managedPrerequisiteProbe::managedPrerequisiteProbe(
    std::unique_ptr<managedSetupProbe> primary, Path path, std::string message)
    : primary_(std::move(primary))
    , path_(std::move(path))
    , message_(std::move(message))
{
}

managedSetupStatus managedPrerequisiteProbe::Status(Context const& context)
{
    auto status = primary_->Status(context);
    std::error_code missing;
    if (std::filesystem::exists(path_, missing))
        return status;
    status.Installed = false;
    status.Authenticated = false;
    status.Message = firstManagedValue({ message_, "Managed provider helper is unavailable" });
    return status;
}

std::unique_ptr<managedSetupProbe> newManagedSetupProbe(
    ToolLauncher const& launcher, managedExecutable executable, EnvironmentAdditions environment, Clock const& clock)
{
    auto command = statusCommandOf(executable.CLI);
    bool const needsHelper = executable.CLI == "claude";
    auto probe = std::make_unique<cliManagedSetupProbe>(launcher,
        cliManagedSetupProbe::Settings { .executable = std::move(executable),
            .homeEnv = std::move(environment),
            .statusArg = std::move(command.arguments),
            .requireAuthOutput = command.requireOutput },
        clock);
    if (!needsHelper)
        return probe;
    return std::make_unique<managedPrerequisiteProbe>(
        std::move(probe), resolveManagedClaudeHelper(launcher.environment()), "Managed Claude helper is not installed");
}

} // namespace zelvik::launch
