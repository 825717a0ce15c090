/*
 * Chooses the provider instance, model and settings that run a lifecycle stage. The profile's
 * effective executor is searched first, then its approved fallbacks, and finally the effective
 * executor again with excluded instances let in; the request decides whether the last two steps
 * are allowed. One CandidateSearch serves all steps, so the instances are listed at most once and
 * the reasons for a failure are collected along the way. The selection is filled in on failure
 * too, so that the caller can read what was asked for and why it was refused.
 */
#include "completions/runtime_selection.h"

#include "base/text.h"

#include <algorithm>

namespace zelvik::completions {

using airuntimeprotocol::ModelDescriptor;
using airuntimeprotocol::ProviderInstance;

namespace {

constexpr char cloudProxy[] = "cloud-desktop";

std::string trimmed(std::string_view text)
{
    return std::string(text::trim(text));
}

bool lifecycleExecutorBlank(lifecycleProfileExecutor const& executor)
{
    // Names every member by its position, so a new member of the executor breaks the build here
    // until someone decides whether it counts. The order must follow the declaration.
    auto const& [tier, controls, number, key, provider, adapter, runner, location, transport, model, cli, effort]
        = executor;
    return !number && tier.empty() && controls.empty()
        && std::ranges::all_of(
            std::array { &key, &provider, &adapter, &runner, &location, &transport, &model, &cli, &effort },
            [](auto const* text) { return text::isBlank(*text); });
}

// A blank field of the executor sets no condition, so one that gives only a model matches every
// instance here. The model is tested separately.
bool lifecycleInstanceMatchesExecutor(ProviderInstance const& instance, lifecycleProfileExecutor const& executor)
{
    // Ids must match exactly, while the descriptive fields below may differ in case. Only the
    // wanted text is trimmed.
    auto const is = [](std::string_view wanted, std::string_view actual) {
        return text::isBlank(wanted) || text::trim(wanted) == actual;
    };
    auto const isLike = [](std::string_view wanted, std::string_view actual) {
        return text::isBlank(wanted) || text::equalsIgnoringCase(text::trim(wanted), actual);
    };
    // The CLI and the adapter are both compared with the instance's adapter, so if both are given
    // they must name the same one.
    return is(executor.ProviderInstanceKey, instance.ID) && is(executor.RunnerRef, instance.RunnerID)
        && isLike(executor.Provider, instance.Provider) && isLike(executor.CLI, instance.AdapterID)
        && isLike(executor.Adapter, instance.AdapterID) && isLike(executor.Transport, instance.Transport)
        && isLike(executor.Location, instance.Location);
}

bool lifecycleInstanceHasModel(std::string_view model, ProviderInstance const& instance)
{
    // A hosted instance without a list can't promise a certain model; any other takes what it is given.
    if (instance.Models.empty())
        return model.empty() || instance.AdapterID != "cloud";
    // An empty model is normally not in a list, so the result is then false. find avoids this by
    // testing for an empty model first, and selectLifecycleRuntime uses it to pick a model for a
    // fallback.
    return std::ranges::find(instance.Models, model, &ModelDescriptor::ID) != instance.Models.end();
}

// Keeps the list of instances and the reasons for failure across several calls of find. It holds
// references to the context, the registry and the request, which must outlive it.
class CandidateSearch {
public:
    CandidateSearch(Context const& context, runtime::localAIRuntimeRegistry& registry,
        lifecycleRuntimeSelectionRequest const& request)
        : context_(context)
        , registry_(registry)
        , request_(request)
        , fallbackInstance_(text::trim(request.FallbackProviderInstanceID))
        , fallbackModel_(text::trim(request.FallbackModelID))
    {
    }

    // The first instance, in the order of their ids, that can run the executor.
    std::optional<ProviderInstance> find(lifecycleProfileExecutor const& executor, bool withExcluded = false)
    {
        auto const isExcludedNow = [&](std::string_view id) { return !withExcluded && isExcluded(id); };
        // An executor for the cloud proxy is decided here alone: if the proxy is excluded or can't
        // be resolved, no listed instance takes its place.
        if (lifecycleExecutorUsesCloudProxy(request_.Delegation, executor))
            return isExcludedNow(cloudProxy) ? std::nullopt : findCloudProxy(executor);

        bool const isBlank = lifecycleExecutorBlank(executor);
        // A blank executor stands for the request's fallback instance. Without one there is no
        // candidate, rather than any instance that happens to be ready.
        if (isBlank && fallbackInstance_.empty())
            return std::nullopt;
        auto const model = isBlank ? fallbackModel_ : trimmed(executor.Model);
        // Health is left out on purpose, so that an instance that fits but isn't ready can be told
        // apart from one that doesn't fit.
        auto const fits = [&](ProviderInstance const& instance) {
            return instance.Capabilities.TextOutput && !isExcludedNow(instance.ID)
                && (isBlank ? instance.ID == fallbackInstance_ : lifecycleInstanceMatchesExecutor(instance, executor))
                && (model.empty() || lifecycleInstanceHasModel(model, instance));
        };
        for (auto const& instance : instances()) {
            if (!fits(instance))
                continue;
            if (instance.Health.ready())
                return instance;
            auto const& [state, message] = std::tie(instance.Health.State, instance.Health.Message);
            // The first reason is kept over all calls. As the effective executor is searched
            // first, its reason comes before those of the fallbacks.
            if (!unavailable_)
                unavailable_
                    = Error(fmt::format("{} is not ready: {}", instance.Label, message.empty() ? state : message));
        }
        return std::nullopt;
    }

    // The ids of the request are trimmed, the given id is taken as it is.
    bool isExcluded(std::string_view id) const
    {
        return std::ranges::any_of(
            request_.ExcludedProviderInstanceIDs, [&](auto const& excluded) { return text::trim(excluded) == id; });
    }

    std::optional<Error> const& discoveryError() const { return discoveryError_; }

    // Why the first instance that could run an executor can't do so now.
    std::optional<Error> const& unavailable() const { return unavailable_; }

private:
    // The cloud runs the executor, whatever the hosted instance itself is ready for.
    std::optional<ProviderInstance> findCloudProxy(lifecycleProfileExecutor const& executor)
    {
        auto resolved = within("resolve lifecycle cloud proxy", registry_.Resolve(context_, cloudProxy));
        if (!resolved) {
            // Kept for the final error but not fatal here, so an approved fallback can still be
            // found.
            discoveryError_ = resolved.error();
            return std::nullopt;
        }
        auto& instance = resolved->instance;
        if (!instance.Capabilities.TextOutput)
            return std::nullopt;
        instance.Health.State = "ready";
        // The executor's model becomes the only one listed, so the later check of the selected
        // model finds it.
        instance.Models = { { .ID = trimmed(executor.Model) } };
        return instance;
    }

    std::vector<ProviderInstance> const& instances() // listed once; empty if that has failed
    {
        // A failed listing is stored as an empty list, so it is not tried again for the next
        // executor.
        if (!instances_) {
            auto listed = within("list lifecycle runtime adapters", registry_.Instances(context_));
            if (!listed)
                discoveryError_ = listed.error();
            instances_ = std::move(listed).value_or(std::vector<ProviderInstance>());
            // Makes the choice independent of the order in which the registry lists its instances.
            std::ranges::sort(*instances_, {}, &ProviderInstance::ID);
        }
        return *instances_;
    }

    Context const& context_;
    runtime::localAIRuntimeRegistry& registry_;
    lifecycleRuntimeSelectionRequest const& request_;
    std::string const fallbackInstance_;
    std::string const fallbackModel_;
    std::optional<std::vector<ProviderInstance>> instances_;
    std::optional<Error> discoveryError_;
    std::optional<Error> unavailable_;
};

} // namespace

Result<> selectLifecycleRuntime(Context const& context, runtime::localAIRuntimeRegistry& registry,
    lifecycleRuntimeSelectionRequest const& request, runs::lifecycleRuntimeSelection& selection)
{
    auto const& profile = request.Profile;
    selection.Requested = profile.RequestedExecutor;
    selection.Effective = profile.EffectiveExecutor;
    // An executor was requested but none is left in effect. Without this check, the blank one
    // would quietly lead to the request's fallback instance. If both are blank, that instance is
    // what is wanted.
    if (!lifecycleExecutorBlank(selection.Requested) && lifecycleExecutorBlank(selection.Effective)) {
        auto const reason = trimmed(profile.GovernanceReason);
        selection.RejectionReason = reason.empty() ? "profile executor was rejected by policy" : reason;
        return fail(Error(selection.RejectionReason));
    }

    CandidateSearch search(context, registry, request);
    auto const* executor = &profile.EffectiveExecutor;
    auto instance = search.find(*executor);
    bool isApprovedFallback = false;
    // The fallbacks are tried in the profile's order, and the first with a ready instance ends the
    // loop.
    for (auto const& fallback : profile.ApprovedFallbackExecutors) {
        if (instance || !request.AllowReadyFallback)
            break;
        // A blank entry would mean the request's fallback instance, which is not an approved
        // executor.
        if (lifecycleExecutorBlank(fallback))
            continue;
        instance = search.find(fallback);
        if (instance) {
            executor = &fallback;
            isApprovedFallback = true;
            selection.RejectionReason = "effective executor was unavailable; selected a policy-approved fallback";
        }
    }
    if (!instance && request.AllowExcludedFallback) {
        // No fallback was found at this point, so this is still the effective executor.
        instance = search.find(*executor, true);
        // The selection is marked as degraded only if the instance really is one of the excluded
        // ones.
        if (instance && search.isExcluded(instance->ID)) {
            selection.Degraded = true;
            selection.DegradedReason = "forced_self_review";
        }
    }
    if (!instance) {
        selection.RejectionReason = "no ready lifecycle runtime satisfies the resolved executor";
        // A failed lookup comes first, since the right instance may just not have been seen. An
        // instance that wasn't ready is the next best explanation.
        if (search.discoveryError())
            return fail(search.discoveryError()->within(selection.RejectionReason));
        if (search.unavailable())
            return fail(search.unavailable()->within(selection.RejectionReason));
        return fail(Error(selection.RejectionReason));
    }

    selection.Effective = *executor;
    // The model has to come from the same place as the instance: the request for a blank executor,
    // otherwise the executor.
    selection.ModelID = trimmed(lifecycleExecutorBlank(*executor) ? request.FallbackModelID : executor->Model);
    // A fallback that names a model was found by that model, so this concerns one without: it gets
    // the instance's first chat model, or none if there is no such model. An instance without a
    // list keeps the empty model.
    if (isApprovedFallback && !lifecycleInstanceHasModel(selection.ModelID, *instance)) {
        auto const model = std::ranges::find_if(instance->Models, &ModelDescriptor::isForChat);
        selection.ModelID = model == instance->Models.end() ? "" : model->ID;
    }
    selection.ReasoningEffort = trimmed(executor->ReasoningEffort);
    selection.ServiceTier = executor->ServiceTier;
    selection.Controls = executor->Controls;
    // Moved last, because the models above are read from it.
    selection.Instance = *std::move(instance);
    return {};
}

// All four conditions are needed. Without a complete delegation, for example, even an executor
// located in the cloud is searched among the listed instances.
bool lifecycleExecutorUsesCloudProxy(
    lifecycleProfileDelegation const& delegation, lifecycleProfileExecutor const& executor)
{
    return delegation.complete() && executor.ProviderInstanceID
        && text::equalsIgnoringCase(text::trim(executor.Location), "cloud") && !text::isBlank(executor.Model);
}

} // namespace zelvik::completions
