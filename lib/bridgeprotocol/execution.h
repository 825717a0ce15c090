// The description of a coding agent's run, and its validation before the agent starts.
#pragma once

#include "base/json.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace zelvik::bridgeprotocol {

// A user's credential, sealed to this desktop's public key.
struct SealedCredentialEnvelope {
    std::int64_t SchemaVersion = 0;
    std::string AdapterID;
    std::string Format;
    std::string SealedPayload; // standard base64

    bool operator==(SealedCredentialEnvelope const&) const = default;

    static constexpr auto fields = json::fields(json::field("SchemaVersion", &SealedCredentialEnvelope::SchemaVersion),
        json::field("AdapterID", &SealedCredentialEnvelope::AdapterID),
        json::field("Format", &SealedCredentialEnvelope::Format),
        json::field("SealedPayload", &SealedCredentialEnvelope::SealedPayload));
};

// An adapter with its backend, model and options.
struct ExecutionTarget {
    std::string ServiceTier;
    std::map<std::string, std::string> Controls;
    std::string AdapterID;
    std::string BackendID;
    std::string Endpoint;
    std::string ModelID;
    std::string ReasoningEffort;
    std::optional<SealedCredentialEnvelope> Credential;

    static constexpr auto fields = json::fields(json::optional("ServiceTier", &ExecutionTarget::ServiceTier),
        json::optional("Controls", &ExecutionTarget::Controls), json::field("AdapterID", &ExecutionTarget::AdapterID),
        json::optional("BackendID", &ExecutionTarget::BackendID),
        json::optional("Endpoint", &ExecutionTarget::Endpoint), json::optional("ModelID", &ExecutionTarget::ModelID),
        json::optional("ReasoningEffort", &ExecutionTarget::ReasoningEffort),
        json::optional("Credential", &ExecutionTarget::Credential));
};

struct BuildExecution {
    std::int64_t ProtocolVersion = 0;
    ExecutionTarget Agent;
    ExecutionTarget Planner; // unused if its adapter is blank

    static constexpr auto fields = json::fields(json::field("ProtocolVersion", &BuildExecution::ProtocolVersion),
        json::field("Agent", &BuildExecution::Agent), json::field("Planner", &BuildExecution::Planner));
};

// These return the first violation. Model and reasoning effort are validated by the agent.
Result<> ValidateExecution(BuildExecution const&);
Result<> ValidateTarget(ExecutionTarget const&);

// An adapter's command-line tool; empty for an unknown adapter.
std::string_view AdapterCLI(std::string_view adapterId);

// The legacy type name of a credential format; empty if it has none.
std::string_view CredentialLegacyType(std::string_view format);

// The URL of a backend's API; empty if it has no fixed one.
std::string_view CanonicalEndpoint(std::string_view backendId);

} // namespace zelvik::bridgeprotocol
