#include "services/airuntime/adapters/claude/provider_description.h"

#include "base/text.h"
#include "lib/airuntimeprotocol/redaction.h"
#include "services/airuntime/provider_text.h"

namespace zelvik::airuntime::claude {

using namespace airuntimeprotocol;

namespace {

constexpr std::string_view unavailable = "Claude is unavailable";

bool holdsPath(std::string_view text)
{
    bool found = false;
    replaceAbsolutePaths(text, [&](auto) {
        found = true;
        return std::string();
    });
    return found;
}

std::vector<ModelDescriptor> safeModels(std::vector<ModelDescriptor> const& reported)
{
    std::vector<ModelDescriptor> models;
    for (auto const& model : reported) {
        std::string const id(text::trim(model.ID));
        if (id.empty() || holdsPath(id))
            continue;
        auto const label = sanitizeText(model.Label);
        ModelDescriptor safe { .ID = id, .Label = label.empty() ? id : label, .ContextWindow = model.ContextWindow };
        SetReasoningEfforts(safe, model.ReasoningEfforts, model.DefaultReasoningEffort);
        models.push_back(std::move(safe));
    }
    return models;
}

AdapterHealth healthOf(HelperInfo const& info, Time now)
{
    AdapterHealth health {
        .State = "ready", .Version = info.Version, .ProtocolVersion = info.ProtocolVersion, .CheckedAt = now
    };
    if (info.ProtocolVersion != helperProtocolVersion) {
        health.State = "degraded";
        health.Message = errProtocolIncompatible.message();
    }
    constexpr std::pair<std::string_view, std::string_view> messages[] = {
        { "degraded", "Claude is degraded" },
        { "updating", "Claude is updating" },
        { "unavailable", unavailable },
        { "authentication-required", "Claude authentication is required" },
    };
    for (auto const& [state, message] : messages) {
        if (text::equalsIgnoringCase(text::trim(info.Health), state)) {
            health.State = state;
            health.Message = message;
        }
    }
    return health;
}

} // namespace

ProviderInstance baseInstance(Config const& config)
{
    bool const takesAttachments = config.Attachments != nullptr;
    return {
        .SchemaVersion = SchemaVersion,
        .ID = config.ID,
        .Provider = "claude",
        .Label = config.Label,
        .RunnerID = config.RunnerID,
        .Location = config.Location,
        .Capabilities = {
            .ModelControls = true,
            .TextOutput = true,
            .Tools = true,
            .StructuredOutput = true,
            .ImageInput = takesAttachments,
            .PDFInput = takesAttachments,
            .Sessions = true,
            .Resume = true,
            .Steer = true,
            .Interrupt = true,
            .Approvals = true,
            .Questions = true,
        },
    };
}

ProviderInstance describeInstance(Config const& config, Result<HelperInfo> const& info, Time now)
{
    auto instance = baseInstance(config);
    if (!info) {
        instance.Health = { .State = "unavailable", .Message = std::string(unavailable), .CheckedAt = now };
        return instance;
    }
    instance.Health = healthOf(*info, now);
    instance.Models = safeModels(info->Models);
    if (instance.Health.ready())
        instance.Catalogue = { .Known = true, .LastSuccessfulAt = now, .LastAttemptAt = now };
    return instance;
}

} // namespace zelvik::airuntime::claude
