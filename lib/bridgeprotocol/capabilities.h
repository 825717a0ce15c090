// The capabilities that a bridge reports to the web application and the cloud.
#pragma once

#include "base/json.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik::bridgeprotocol {

// Bounds are signed 64-bit numbers that start at 0, so a default-constructed range is { 0, 0 } and
// not a sign of a missing value.
struct VersionRange {
    std::string Name;
    std::int64_t Minimum = 0;
    std::int64_t Maximum = 0;

    // The quoted keys, not the member names, stand in the JSON. A member can be renamed freely,
    // whereas a changed key changes the format for the web application and the cloud.
    static constexpr auto fields = json::fields(json::field("name", &VersionRange::Name),
        json::field("minimum", &VersionRange::Minimum), json::field("maximum", &VersionRange::Maximum));
};

struct OperationCapability {
    std::string ID;
    // Versions are listed one by one instead of as a range, so gaps can be expressed: { 1, 3 }
    // leaves out 2.
    std::vector<std::int64_t> Versions;

    static constexpr auto fields = json::fields(
        json::field("id", &OperationCapability::ID), json::field("versions", &OperationCapability::Versions));
};

struct AdapterCapability {
    std::string ID;
    std::vector<std::string> CredentialFormats;
    // Both flags start as false, so an adapter that leaves them alone is reported without these
    // options.
    bool ModelSelection = false;
    bool ReasoningEffort = false;

    static constexpr auto fields = json::fields(json::field("id", &AdapterCapability::ID),
        json::field("credential_formats", &AdapterCapability::CredentialFormats),
        json::field("model_selection", &AdapterCapability::ModelSelection),
        json::field("reasoning_effort", &AdapterCapability::ReasoningEffort));
};

struct CapabilityDocument {
    std::string Runtime;
    VersionRange Protocol;
    std::vector<OperationCapability> Operations;
    std::vector<AdapterCapability> Adapters;

    static constexpr auto fields = json::fields(json::field("runtime", &CapabilityDocument::Runtime),
        json::field("protocol", &CapabilityDocument::Protocol),
        json::field("operations", &CapabilityDocument::Operations),
        json::field("adapters", &CapabilityDocument::Adapters));
};

// Returns "hosted" for that word, ignoring case and surrounding white space, and "desktop" otherwise.
std::string_view NormalizeRuntime(std::string_view profile);

CapabilityDocument Capabilities(std::string_view profile);

} // namespace zelvik::bridgeprotocol
