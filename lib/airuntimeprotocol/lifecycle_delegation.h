// How the cloud delegates a completion of a lifecycle task to one of its own executors.
#pragma once

#include "base/json.h"

#include <memory>

namespace zelvik::airuntimeprotocol {

struct lifecycleProfileDelegation {
    std::string URL;   // ends in "/lifecycle-profile"
    std::string Token; // scoped to one task; a secret
    std::string TenantCode;

    bool complete() const; // neither URL nor Token is blank
};

// The executor that a role profile names. A blank field matches anything.
struct lifecycleProfileExecutor {
    std::string ServiceTier;
    std::map<std::string, std::string> Controls;
    std::optional<std::uint64_t> ProviderInstanceID; // the cloud's number of a hosted instance
    std::string ProviderInstanceKey;                 // the id of a local instance
    std::string Provider;
    std::string Adapter;
    std::string RunnerRef;
    std::string Location;
    std::string Transport;
    std::string Model;
    std::string CLI;
    std::string ReasoningEffort;

    static constexpr auto fields = json::fields(json::optional("ServiceTier", &lifecycleProfileExecutor::ServiceTier),
        json::optional("Controls", &lifecycleProfileExecutor::Controls),
        json::optional("ProviderInstanceID", &lifecycleProfileExecutor::ProviderInstanceID),
        json::optional("ProviderInstanceKey", &lifecycleProfileExecutor::ProviderInstanceKey),
        json::optional("Provider", &lifecycleProfileExecutor::Provider),
        json::optional("Adapter", &lifecycleProfileExecutor::Adapter),
        json::optional("RunnerRef", &lifecycleProfileExecutor::RunnerRef),
        json::optional("Location", &lifecycleProfileExecutor::Location),
        json::optional("Transport", &lifecycleProfileExecutor::Transport),
        json::optional("Model", &lifecycleProfileExecutor::Model),
        json::optional("CLI", &lifecycleProfileExecutor::CLI),
        json::optional("ReasoningEffort", &lifecycleProfileExecutor::ReasoningEffort));
};

// Who answered a completion.
struct lifecycleCompletionProvenance {
    std::string ProviderInstanceID;
    std::string Provider;
    std::string AdapterID;
    std::string Transport;
    std::string RunnerID;
    std::string Location;
    std::string ModelID;
    std::string AdapterVersion;

    static constexpr auto fields
        = json::fields(json::optional("providerInstanceId", &lifecycleCompletionProvenance::ProviderInstanceID),
            json::optional("provider", &lifecycleCompletionProvenance::Provider),
            json::optional("adapterId", &lifecycleCompletionProvenance::AdapterID),
            json::optional("transport", &lifecycleCompletionProvenance::Transport),
            json::optional("runnerId", &lifecycleCompletionProvenance::RunnerID),
            json::optional("location", &lifecycleCompletionProvenance::Location),
            json::optional("modelId", &lifecycleCompletionProvenance::ModelID),
            json::optional("adapterVersion", &lifecycleCompletionProvenance::AdapterVersion));
};

struct lifecycleCloudExecution {
    lifecycleProfileDelegation Delegation;
    std::string Role;
    std::uint64_t ProviderInstanceID = 0;
    std::string Model;
    std::string ReasoningEffort;
    lifecycleProfileExecutor ExpectedExecutor;

    // Optional. Written on the turn's own thread: read it only after the turn's event stream has ended.
    std::shared_ptr<lifecycleCompletionProvenance> ActualProvenance;
};

} // namespace zelvik::airuntimeprotocol
