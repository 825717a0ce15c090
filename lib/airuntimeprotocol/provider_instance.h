// What a provider can do, whether it is ready, and which models it offers.
#pragma once

#include "base/json.h"
#include "lib/airuntimeprotocol/versions.h"

namespace zelvik::airuntimeprotocol {

// Finer abilities, most of which build on a flag of RuntimeCapabilities. If that flag is false,
// ProviderInstance::Validate() refuses the instance.
struct AgenticCapabilities {
    // Checked by validateAgenticSchemaVersion(), separately from the version of the instance.
    std::int64_t SchemaVersion = 0;
    // The three checkpoint flags, Fork and NativeSubagents each need
    // RuntimeCapabilities::Sessions.
    bool CheckpointCreate = false;
    bool CheckpointRestore = false;
    bool CheckpointDiff = false;
    bool Fork = false;
    // Needs no other capability.
    bool Compaction = false;
    bool NativeSubagents = false;
    // Needs RuntimeCapabilities::Tools, not Sessions.
    bool AuthorizedToolCatalogue = false;

    // Pairs each JSON key with its member. The keys are spelled out, so renaming a member leaves
    // the JSON unchanged, while a new member needs an entry here.
    static constexpr auto fields = json::fields(json::field("schemaVersion", &AgenticCapabilities::SchemaVersion),
        json::field("checkpointCreate", &AgenticCapabilities::CheckpointCreate),
        json::field("checkpointRestore", &AgenticCapabilities::CheckpointRestore),
        json::field("checkpointDiff", &AgenticCapabilities::CheckpointDiff),
        json::field("fork", &AgenticCapabilities::Fork), json::field("compaction", &AgenticCapabilities::Compaction),
        json::field("nativeSubagents", &AgenticCapabilities::NativeSubagents),
        json::field("authorizedToolCatalogue", &AgenticCapabilities::AuthorizedToolCatalogue));
};

// Each flag starts as false, so an ability that nobody sets counts as missing. Validate() doesn't
// compare these flags with each other, only with those in Agentic.
struct RuntimeCapabilities {
    // ResolveModelControls() doesn't consult this; it goes by the controls of the model itself.
    bool ModelControls = false;
    bool TextOutput = false;
    bool Tools = false;
    bool StructuredOutput = false;
    bool ImageInput = false;
    bool ImageGeneration = false;
    bool ImageEdit = false;
    bool PDFInput = false;
    bool Sessions = false;
    bool Resume = false;
    bool Steer = false;
    bool Interrupt = false;
    bool Approvals = false;
    bool Questions = false;
    // No value differs from a value with all flags false: a value that is present must also pass
    // the check of its schema version.
    std::optional<AgenticCapabilities> Agentic;

    static constexpr auto fields = json::fields(json::field("modelControls", &RuntimeCapabilities::ModelControls),
        json::field("textOutput", &RuntimeCapabilities::TextOutput), json::field("tools", &RuntimeCapabilities::Tools),
        json::field("structuredOutput", &RuntimeCapabilities::StructuredOutput),
        json::field("imageInput", &RuntimeCapabilities::ImageInput),
        json::field("imageGeneration", &RuntimeCapabilities::ImageGeneration),
        json::field("imageEdit", &RuntimeCapabilities::ImageEdit),
        json::field("pdfInput", &RuntimeCapabilities::PDFInput),
        json::field("sessions", &RuntimeCapabilities::Sessions), json::field("resume", &RuntimeCapabilities::Resume),
        json::field("steer", &RuntimeCapabilities::Steer), json::field("interrupt", &RuntimeCapabilities::Interrupt),
        json::field("approvals", &RuntimeCapabilities::Approvals),
        json::field("questions", &RuntimeCapabilities::Questions),
        json::optional("agentic", &RuntimeCapabilities::Agentic));
};

// The state of the provider's tool at the time CheckedAt. Validation looks at State and CheckedAt
// and leaves the other members alone.
struct AdapterHealth {
    // Starts empty, which Validate() refuses, so a health that was never filled in can't pass as
    // valid.
    std::string State;   // "ready", "degraded", "updating", "unavailable" or "authentication-required"
    std::string Version; // of the provider's tool
    std::string ProtocolVersion;
    std::string TestedMinimum;
    std::string TestedMaximum;
    std::string UpdateAvailable; // a newer version that can be installed
    std::string Message;         // a sentence for the user
    bool Late = false;           // it was not given the time to answer: ask again
    Time CheckedAt;

    // "degraded" is a valid state but doesn't count as ready.
    bool ready() const { return State == "ready"; }

    // The two keys that aren't optional, "state" and "checkedAt", are the ones that
    // validateHealth() insists on.
    static constexpr auto fields
        = json::fields(json::field("state", &AdapterHealth::State), json::optional("version", &AdapterHealth::Version),
            json::optional("protocolVersion", &AdapterHealth::ProtocolVersion),
            json::optional("testedMinimum", &AdapterHealth::TestedMinimum),
            json::optional("testedMaximum", &AdapterHealth::TestedMaximum),
            json::optional("updateAvailable", &AdapterHealth::UpdateAvailable),
            json::optional("message", &AdapterHealth::Message), json::optional("late", &AdapterHealth::Late),
            json::field("checkedAt", &AdapterHealth::CheckedAt));
};

// Tells how far the list of models can be relied on. With Known set and a success on record,
// ResolveModelControls() refuses a model id that isn't in the list; otherwise it passes the id on.
struct ModelCatalogueStatus {
    bool Known = false;
    // A default Time stands for no success so far, and then Known alone isn't enough.
    Time LastSuccessfulAt;
    // This and the members below play no part in resolving a request: a Stale catalogue with an
    // earlier success still counts as discovered while Known is set.
    Time LastAttemptAt;
    bool Refreshing = false;
    bool Stale = false;
    std::string Error;

    static constexpr auto fields = json::fields(json::field("known", &ModelCatalogueStatus::Known),
        json::field("lastSuccessfulAt", &ModelCatalogueStatus::LastSuccessfulAt),
        json::field("lastAttemptAt", &ModelCatalogueStatus::LastAttemptAt),
        json::field("refreshing", &ModelCatalogueStatus::Refreshing),
        json::field("stale", &ModelCatalogueStatus::Stale), json::optional("error", &ModelCatalogueStatus::Error));
};

struct ModelControlOption {
    // The value that a request carries. It must pass isControlSafe() and be unique within its
    // control.
    std::string ID;
    // Not blank, and at most 128 bytes. ModelSelectControl() uses the id as the label.
    std::string Label;

    static constexpr auto fields
        = json::fields(json::field("id", &ModelControlOption::ID), json::field("label", &ModelControlOption::Label));
};

struct ModelControlDescriptor {
    std::string ID; // a request can resolve "reasoningEffort" and "serviceTier"
    std::string Label;
    // Must have 1 to 32 entries to pass ValidateControls().
    std::vector<ModelControlOption> Options;
    // The ID of one of the options, in the same letter case, or empty for none.
    std::string Default;

    static constexpr auto fields = json::fields(json::field("id", &ModelControlDescriptor::ID),
        json::field("label", &ModelControlDescriptor::Label),
        json::nullable("options", &ModelControlDescriptor::Options),
        json::optional("default", &ModelControlDescriptor::Default));
};

// A control with one option for each value that is a valid option id, in order and without repeats.
ModelControlDescriptor ModelSelectControl(
    std::string id, std::string label, std::vector<std::string> const& values, std::string defaultValue);

// A model and what a request may set on it. An effort or speed that is chosen through a control is
// checked twice, against the options of the control and then against the lists here, so the two
// must agree.
struct ModelDescriptor {
    std::string ID;
    std::string Label;
    // SetReasoningEfforts() fills this from the options of the control that it adds, which keeps
    // both in step.
    std::vector<std::string> ReasoningEfforts;
    std::int64_t ContextWindow = 0; // in tokens
    // A request's service tier must be in this list, so an empty list refuses every tier, even if
    // a control offers it.
    std::vector<std::string> SpeedTiers;
    std::string DefaultReasoningEffort;
    // At most 16, with distinct ids.
    std::vector<ModelControlDescriptor> Controls;
    std::string Purpose; // "chat", or what else the model is for; empty where all models chat

    // A model whose JSON has no purpose counts as a chat model.
    bool isForChat() const { return Purpose.empty() || Purpose == "chat"; }
    // A model without controls passes. ReasoningEfforts and SpeedTiers aren't looked at.
    Result<> ValidateControls() const;

    static constexpr auto fields = json::fields(json::field("id", &ModelDescriptor::ID),
        json::field("label", &ModelDescriptor::Label),
        json::optional("reasoningEfforts", &ModelDescriptor::ReasoningEfforts),
        json::optional("contextWindow", &ModelDescriptor::ContextWindow),
        json::optional("speedTiers", &ModelDescriptor::SpeedTiers),
        json::optional("defaultReasoningEffort", &ModelDescriptor::DefaultReasoningEffort),
        json::optional("controls", &ModelDescriptor::Controls), json::optional("purpose", &ModelDescriptor::Purpose));
};

// Sets the efforts, the default and the control that offers them. What a tool reports may be odd, and one invalid model
// makes its whole instance invalid: efforts that can't be ids are left out, and so is a default that can't be chosen.
void SetReasoningEfforts(ModelDescriptor&, std::vector<std::string> const& efforts, std::string defaultEffort);

// One provider on one runner, with its abilities, health and models. Requests are resolved against
// Models and Catalogue.
struct ProviderInstance {
    std::int64_t SchemaVersion = 0;
    std::string ID;       // "claude-desktop"
    std::string Provider; // the provider family: "anthropic"
    std::string AdapterID;
    std::string Transport;
    std::string Label;
    std::string RunnerID;
    std::string Location; // "desktop", "cloud" or "paired-desktop"
    RuntimeCapabilities Capabilities;
    AdapterHealth Health;
    // May be empty. If the catalogue is discovered all the same, a request must then leave its
    // model id empty or say "default".
    std::vector<ModelDescriptor> Models;
    // No value counts as not discovered: a request may name an unlisted model, but can't set
    // effort, speed or controls for it.
    std::optional<ModelCatalogueStatus> Catalogue;

    // Returns the first failure found. Catalogue isn't checked.
    Result<> Validate() const;

    // The optional keys belong to members that Validate() allows to be empty.
    static constexpr auto fields = json::fields(json::field("schemaVersion", &ProviderInstance::SchemaVersion),
        json::field("id", &ProviderInstance::ID), json::field("provider", &ProviderInstance::Provider),
        json::optional("adapterId", &ProviderInstance::AdapterID),
        json::optional("transport", &ProviderInstance::Transport), json::field("label", &ProviderInstance::Label),
        json::field("runnerId", &ProviderInstance::RunnerID), json::field("location", &ProviderInstance::Location),
        json::field("capabilities", &ProviderInstance::Capabilities), json::field("health", &ProviderInstance::Health),
        json::optional("models", &ProviderInstance::Models), json::optional("catalogue", &ProviderInstance::Catalogue));
};

} // namespace zelvik::airuntimeprotocol
