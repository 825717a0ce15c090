// How one run of a coding agent is described, and the rules it must pass before any agent starts.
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

// An adapter, the backend it talks to, and what it is told to use there.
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
    ExecutionTarget Planner; // there is none when its adapter is blank

    static constexpr auto fields = json::fields(json::field("ProtocolVersion", &BuildExecution::ProtocolVersion),
        json::field("Agent", &BuildExecution::Agent), json::field("Planner", &BuildExecution::Planner));
};

// The first rule that is broken, if any. Model and reasoning effort are the agent's business.
Result<> ValidateExecution(BuildExecution const&);
Result<> ValidateTarget(ExecutionTarget const&);

// The command-line tool behind an adapter; empty for an unknown one.
std::string_view AdapterCLI(std::string_view adapterId);

// The type under which a credential format is opened on this computer; empty for one that has none.
std::string_view CredentialLegacyType(std::string_view format);

// The address of a backend's API; empty for a backend that has none of its own.
std::string_view CanonicalEndpoint(std::string_view backendId);

} // namespace zelvik::bridgeprotocol
