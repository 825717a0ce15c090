#include "services/airuntime/adapters/codex/models.h"

#include "base/text.h"
#include "services/airuntime/adapters/codex/event_data.h"

#include <algorithm>

namespace zelvik::airuntime::codex {

using namespace airuntimeprotocol;

namespace {

struct ServiceTier {
    std::string id;
    std::string name;
    static constexpr auto fields
        = json::fields(json::field("id", &ServiceTier::id), json::field("name", &ServiceTier::name));
};

struct Effort {
    std::string reasoningEffort;
    static constexpr auto fields = json::fields(json::field("reasoningEffort", &Effort::reasoningEffort));
};

struct Model {
    std::string id;
    std::string model;
    std::string displayName;
    std::vector<std::string> inputModalities;
    std::string defaultReasoningEffort;
    std::vector<std::string> additionalSpeedTiers;
    std::vector<ServiceTier> serviceTiers;
    std::vector<Effort> supportedReasoningEfforts;
    static constexpr auto fields = json::fields(json::field("id", &Model::id), json::field("model", &Model::model),
        json::field("displayName", &Model::displayName), json::field("inputModalities", &Model::inputModalities),
        json::field("defaultReasoningEffort", &Model::defaultReasoningEffort),
        json::field("additionalSpeedTiers", &Model::additionalSpeedTiers),
        json::field("serviceTiers", &Model::serviceTiers),
        json::field("supportedReasoningEfforts", &Model::supportedReasoningEfforts));
};

struct ModelListResponse {
    std::vector<Model> data;
    static constexpr auto fields = json::fields(json::field("data", &ModelListResponse::data));
};

bool contains(std::vector<std::string> const& values, std::string_view value)
{
    return std::ranges::find(values, value) != values.end();
}

bool hasFastTier(Model const& model)
{
    return contains(model.additionalSpeedTiers, "fast")
        || std::ranges::any_of(model.serviceTiers, [](ServiceTier const& tier) {
               return text::isOneOf(tier.id, { "fast", "priority" }) || text::equalsIgnoringCase(tier.name, "fast");
           });
}

ModelDescriptor describe(Model const& model, std::string id)
{
    ModelDescriptor descriptor { .ID = id, .Label = text::firstNonBlank({ model.displayName, id }) };
    std::vector<std::string> efforts;
    for (auto const& [effort] : model.supportedReasoningEfforts)
        efforts.emplace_back(text::trim(effort));
    SetReasoningEfforts(descriptor, efforts, std::string(text::trim(model.defaultReasoningEffort)));
    if (hasFastTier(model))
        descriptor.SpeedTiers = { "fast" };
    if (!descriptor.SpeedTiers.empty())
        descriptor.Controls.push_back(ModelSelectControl("serviceTier", "Speed", descriptor.SpeedTiers, ""));
    return descriptor;
}

} // namespace

Result<Models> parseModels(std::string_view reply)
{
    Models models;
    for (auto const& model : TRY(json::decode<ModelListResponse>(reply)).data) {
        auto id = text::firstNonBlank({ model.id, model.model });
        if (id.empty())
            continue;
        models.list.push_back(describe(model, std::move(id)));
        models.readImages |= contains(model.inputModalities, "image");
    }
    return models;
}

} // namespace zelvik::airuntime::codex
