/*
 * Checks that a provider instance is complete and consistent, from its schema version down to the
 * controls of each model. Validate() goes through the parts in order and returns the first
 * failure, with the part that it belongs to. The controls themselves are left to
 * ModelDescriptor::ValidateControls().
 */
#include "lib/airuntimeprotocol/provider_instance.h"

#include "lib/airuntimeprotocol/identifiers.h"

namespace zelvik::airuntimeprotocol {

namespace {

Result<> validateHealth(AdapterHealth const& health)
{
    if (!text::isOneOf(health.State, { "ready", "degraded", "updating", "unavailable", "authentication-required" }))
        return fail("adapter health state is not supported");
    // A default Time counts as missing.
    if (health.CheckedAt == Time {})
        return fail("adapter health check time is required");
    return {};
}

Result<> validateAgentic(AgenticCapabilities const& agentic, RuntimeCapabilities const& capabilities)
{
    TRY(within("provider agentic capabilities", validateAgenticSchemaVersion(agentic.SchemaVersion)));
    // This holds in one direction only: tools without an authorized catalogue are fine.
    if (agentic.AuthorizedToolCatalogue && !capabilities.Tools)
        return fail("provider authorized tool catalogue requires tools capability");
    // Compaction is not among these, so a provider may have it without sessions.
    bool const controlsSessions = agentic.CheckpointCreate || agentic.CheckpointRestore || agentic.CheckpointDiff
        || agentic.Fork || agentic.NativeSubagents;
    if (controlsSessions && !capabilities.Sessions)
        return fail("provider agentic session controls require sessions capability");
    return {};
}

} // namespace

Result<> ProviderInstance::Validate() const
{
    TRY(validateSchemaVersion(SchemaVersion));
    // AdapterID and Transport may be blank; they are optional in the JSON too.
    if (anyBlank(ID, Provider, Label, RunnerID))
        return fail("provider instance identity is incomplete");
    if (!text::isOneOf(Location, { "desktop", "cloud", "paired-desktop" }))
        return fail("provider instance location is not supported");
    TRY(within("provider health", validateHealth(Health)));
    if (Capabilities.Agentic)
        TRY(validateAgentic(*Capabilities.Agentic, Capabilities));
    // Errors name a model by its index from 0, because its id may be the very thing that is blank.
    // An empty list passes.
    for (std::size_t i = 0; i < Models.size(); ++i) {
        if (anyBlank(Models[i].ID, Models[i].Label))
            return fail("model {} identity is incomplete", i);
        TRY(within(fmt::format("model {}", i), Models[i].ValidateControls()));
    }
    return {};
}

} // namespace zelvik::airuntimeprotocol
