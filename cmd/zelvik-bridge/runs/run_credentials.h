// The opened credentials that a run's coding tool uses.
#pragma once

#include "launch/open_router.h"
#include "launch/subscription_credential.h"

#include <mutex>

namespace zelvik::runs {

// The credentials are installed as one set with a generation number, and a task releases the set that it used by that
// number. So a late release by an earlier task leaves the set of a resumed one alone. Thread-safe.
class RunCredentials {
public:
    struct Set {
        std::vector<std::string> subscriptionEnv; // for the tool's environment
        launch::openRouterOverride openRouter;
        launch::openRouterOverride plannerOpenRouter;
    };

    // Replaces the current set, removing its files, and returns the new generation.
    std::uint64_t installCredentialState(launch::SubscriptionEnvironment subscription,
        launch::openRouterOverride openRouter, launch::openRouterOverride plannerOpenRouter);

    std::uint64_t currentCredentialGeneration() const; // 0 if none was ever installed
    Set current() const;

    // Forgets the keys and removes the files, unless another set has been installed since.
    void releaseCredentialState(std::uint64_t generation);

private:
    mutable std::mutex mutex_; // guards the fields below
    std::uint64_t generation_ = 0;
    Set set_;
    std::unique_ptr<launch::SubscriptionEnvironment> subscription_; // destroyed without the lock
};

} // namespace zelvik::runs
