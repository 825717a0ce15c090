// Whether a managed tool is installed, which version it is, and whether the user is signed in to it.
#pragma once

#include "base/clock.h"
#include "launch/sign_in.h"

#include <memory>

namespace zelvik::launch {

struct managedSetupStatus {
    bool Installed = false;
    bool Authenticated = false;
    bool Verified = false;       // as in managedExecutable
    std::string Version;         // empty if unknown
    std::string UpdateAvailable; // a newer version, or empty
    std::string Message;         // why the tool is not ready, or empty
    bool Unanswered = false;     // it didn't answer in time
};

class managedSetupProbe {
public:
    virtual ~managedSetupProbe() = default;

    // May run the tool twice, for up to 18 s. Thread-safe.
    virtual managedSetupStatus Status(Context const&) = 0;
};

// Asks the tool itself. The answer is kept for three seconds.
class cliManagedSetupProbe final : public managedSetupProbe {
public:
    struct Settings {
        managedExecutable executable;
        EnvironmentAdditions homeEnv;
        std::string latest; // the newest known version, or empty
    };

    cliManagedSetupProbe(ToolLauncher const&, Settings, Clock const& = systemClock(),
        managedCommandRunner = defaultManagedCommandRunner);

    managedSetupStatus Status(Context const&) override;

private:
    managedSetupStatus cache(managedSetupStatus);

    ToolLauncher const& launcher_;
    Settings const settings_;
    Clock const& clock_;
    managedCommandRunner const runner_;

    std::mutex mu_; // guards the fields below; not held while the tool runs
    std::optional<SteadyTime> cachedAt_;
    managedSetupStatus cached_;
};

// Also requires a file, without which the tool counts as not installed.
class managedPrerequisiteProbe final : public managedSetupProbe {
public:
    managedPrerequisiteProbe(std::unique_ptr<managedSetupProbe> primary, Path path, std::string message);

    managedSetupStatus Status(Context const&) override;

private:
    std::unique_ptr<managedSetupProbe> const primary_;
    Path const path_;
    std::string const message_;
};

// The probe of one of the four tools. Claude Code also needs the Claude helper.
std::unique_ptr<managedSetupProbe> newManagedSetupProbe(
    ToolLauncher const&, managedExecutable, EnvironmentAdditions, Clock const& = systemClock());

} // namespace zelvik::launch
