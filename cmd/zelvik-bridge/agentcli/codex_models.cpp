/*
 * Asks the Codex CLI for its models and turns the JSON it prints into a bounded list of checked
 * capabilities. The list is cached under a mutex together with the time of the last attempt. When
 * it is stale, the sign-in is checked, the command is run and its output goes through
 * parseCodexModels. A failed or empty answer leaves the earlier list in place, and forget() drops
 * both list and time.
 */
#include "agentcli/codex_models.h"

#include "base/text.h"
#include "launch/sign_in.h"

#include <algorithm>

namespace zelvik::agentcli {
namespace {

using namespace std::chrono_literals;

// Counts accepted models, so rejected entries do not use up the limit.
constexpr std::size_t maxModels = 32;
constexpr std::size_t maxEfforts = 8;

struct Effort {
    std::string effort;

    static constexpr auto fields = json::fields(json::field("effort", &Effort::effort));
};

struct Tier {
    std::string id;
    std::string name;

    static constexpr auto fields = json::fields(json::field("id", &Tier::id), json::field("name", &Tier::name));
};

struct CodexModel {
    std::string slug;
    std::string display_name;
    std::string visibility;
    std::vector<Effort> supported_reasoning_levels;
    std::vector<std::string> input_modalities;
    std::vector<std::string> additional_speed_tiers;
    std::vector<Tier> service_tiers;

    static constexpr auto fields = json::fields(json::field("slug", &CodexModel::slug),
        json::field("display_name", &CodexModel::display_name), json::field("visibility", &CodexModel::visibility),
        json::field("supported_reasoning_levels", &CodexModel::supported_reasoning_levels),
        json::field("input_modalities", &CodexModel::input_modalities),
        json::field("additional_speed_tiers", &CodexModel::additional_speed_tiers),
        json::field("service_tiers", &CodexModel::service_tiers));
};

struct Catalogue {
    std::vector<CodexModel> models;

    static constexpr auto fields = json::fields(json::field("models", &Catalogue::models));
};

// The limit is in bytes. Empty text is no name, so a model without a slug or display name is left
// out.
bool isName(std::string_view text, std::size_t limit, std::string_view otherCharacters)
{
    return !text.empty() && text.size() <= limit && text::isAlphanumericOr(text, otherCharacters);
}

std::vector<std::string> speedTiers(CodexModel const& model)
{
    std::vector<std::string> tiers;
    for (auto const& tier : model.additional_speed_tiers) {
        if (text::trim(tier) == "fast")
            tiers.emplace_back("fast");
    }
    // A service tier counts as fast by its name in any case, or by the ID "fast" or "priority" in
    // lower case. It adds the tier only if the list above gave none, so a model that has both does
    // not get a second entry from here.
    bool const hasFastService = std::ranges::any_of(model.service_tiers, [](Tier const& tier) {
        return text::equalsIgnoringCase(text::trim(tier.name), "fast")
            || text::isOneOf(text::trim(tier.id), { "fast", "priority" });
    });
    if (tiers.empty() && hasFastService)
        tiers.emplace_back("fast");
    return tiers;
}

} // namespace

std::vector<AssistantModelCapability> parseCodexModels(std::string_view output)
{
    std::vector<AssistantModelCapability> accepted;
    // Output that cannot be decoded gives an empty catalogue and so an empty list, which the cache
    // treats like a failed attempt.
    for (auto const& model : json::decode<Catalogue>(output).value_or(Catalogue()).models) {
        auto const id = text::trim(model.slug);
        auto const label = text::trim(model.display_name);
        // Slug and label are trimmed before the check, but the visibility has to be exactly
        // "list".
        if (model.visibility != "list" || !isName(id, 64, "._+-") || !isName(label, 96, " ()+-._"))
            continue;
        AssistantModelCapability capability {
            .ID = std::string(id),
            .Label = std::string(label),
            .CLI = "codex",
            .SpeedTiers = speedTiers(model),
            .Vision = std::ranges::count(model.input_modalities, "image") > 0,
        };
        for (auto const& level : model.supported_reasoning_levels) {
            auto const effort = text::trim(level.effort);
            // An unsuitable effort is skipped without rejecting its model, and efforts beyond the
            // limit are dropped.
            if (isName(effort, 128, "_-") && capability.ReasoningEfforts.size() < maxEfforts)
                capability.ReasoningEfforts.emplace_back(effort);
        }
        accepted.push_back(std::move(capability));
        if (accepted.size() == maxModels)
            break;
    }
    return accepted;
}

std::vector<AssistantModelCapability> CodexModels::availableCodexModelsWithReadiness(
    Context const& context, bool readinessConfirmed)
{
    // Held during the sign-in check and the run as well. Callers that arrive meanwhile wait and
    // then find the new result, instead of starting Codex again.
    std::lock_guard lock(codexModelsMu_);
    // An empty list is kept for 30 seconds and a filled one for 300, so an attempt that found
    // nothing is repeated sooner.
    Duration const freshness = codexModels_.empty() ? 30s : 300s;
    if (codexModelsAt_ && clock_.steadyNow() - *codexModelsAt_ < freshness)
        return codexModels_;
    // Without a sign-in the result is empty even if an older list is cached. The time is not set,
    // so the next call checks again at once.
    if (!readinessConfirmed
        && !launch::cliSignedIn(context, launcher_, launch::resolveManagedCLIExecutable(context, launcher_, "codex")))
        return {};

    auto const command
        = launcher_.newCLICommandWithInput(context, "codex", { "debug", "models" }, launch::ToolLauncher::Input::None);
    // A command that could not be built is handled like one that failed. The 8 seconds limit only
    // the derived context, so a timeout does not count as the caller leaving.
    auto const output = command ? run(context.withTimeout(8s), *command) : Result<Output>(fail(command.error()));
    if (context.ended()) // the caller has left, which says nothing about Codex
        return codexModels_;
    // Set after a failed attempt too. An older list that stays in place is then served for another
    // 300 seconds before Codex is asked again.
    codexModelsAt_ = clock_.steadyNow();
    if (output && output->exit.succeeded()) {
        if (auto models = parseCodexModels(output->out); !models.empty())
            codexModels_ = std::move(models);
    }
    return codexModels_;
}

void CodexModels::forget()
{
    std::lock_guard lock(codexModelsMu_);
    codexModels_.clear();
    // Without a time the next call cannot use the cache, so it asks Codex even if the last attempt
    // was a moment ago.
    codexModelsAt_.reset();
}

} // namespace zelvik::agentcli
