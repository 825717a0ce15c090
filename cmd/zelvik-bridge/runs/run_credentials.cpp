#include "runs/run_credentials.h"

#include "base/crypto.h"

namespace zelvik::runs {

std::uint64_t RunCredentials::installCredentialState(launch::SubscriptionEnvironment subscription,
    launch::openRouterOverride openRouter, launch::openRouterOverride plannerOpenRouter)
{
    auto installed = std::make_unique<launch::SubscriptionEnvironment>(std::move(subscription));
    std::lock_guard lock(mutex_);
    set_ = { installed->entries(), std::move(openRouter), std::move(plannerOpenRouter) };
    subscription_.swap(installed);
    return ++generation_;
}

std::uint64_t RunCredentials::currentCredentialGeneration() const
{
    std::lock_guard lock(mutex_);
    return generation_;
}

RunCredentials::Set RunCredentials::current() const
{
    std::lock_guard lock(mutex_);
    return set_;
}

void RunCredentials::releaseCredentialState(std::uint64_t generation)
{
    std::unique_ptr<launch::SubscriptionEnvironment> released;
    std::lock_guard lock(mutex_);
    if (generation != generation_)
        return;
    released.swap(subscription_);
    for (auto& entry : set_.subscriptionEnv)
        crypto::wipe(entry);
    set_.subscriptionEnv.clear();
    crypto::wipe(set_.openRouter.APIKey);
    crypto::wipe(set_.plannerOpenRouter.APIKey);
}

} // namespace zelvik::runs
