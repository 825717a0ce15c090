#include "skills/skill_delivery.h"

#include "base/text.h"
#include "skills/companion_skills.h"

namespace zelvik::skills {

namespace {

std::string skillBodyWithHeader(cachedSkill const& skill)
{
    return fmt::format("# {}\n\n_Skill {} from Zelvik, version {}._\n\n{}", skill.title(), text::quote(skill.Key),
        skill.Version, text::trim(skill.Body));
}

} // namespace

std::string SkillDelivery::alwaysOnInstructions(Context const& context)
{
    // A client sends "initialize" only once, right after starting this process, usually during the first refresh.
    sync_.awaitAlwaysOn(context, std::chrono::seconds(2));
    auto const skills = cache_.snapshot().alwaysOn;
    if (skills.empty())
        return {};

    auto const config = config_.snapshot();
    auto const installed = cliManagedSkills(companionFolder(), config.api_base, config.tenant_id);
    std::string text
        = "# Organisation skills (always-on)\n\n"
          "The following operational instructions are maintained in Zelvik and apply to every conversation on "
          "this server.\n";
    std::vector<Skill> included;
    for (auto const& skill : skills) {
        auto const file = installed.find(skill->Key);
        if (file != installed.end()
            && file->second == cliManagedSkill { skill->Version, skill->ID, skill->ContentHash })
            continue;
        text += fmt::format("\n---\n\n## {}\n\n", skill->title());
        if (!skill->Description.empty())
            text += fmt::format("_{}_\n\n", skill->Description);
        text.append(text::trim(skill->Body)).append("\n");
        included.push_back(skill);
    }
    if (included.empty())
        return {};
    tasks_.start("skill delivery reports", [&sync = sync_, included = std::move(included)](Context const& taskContext) {
        for (auto const& skill : included)
            sync.reportSkillDelivery(taskContext, *skill, "mcp-instructions");
    });
    return text;
}

std::vector<mcp::toolDefinition> SkillDelivery::definitions(Context const&)
{
    auto const skills = cache_.snapshot().triggered;
    if (skills.empty())
        return {};
    std::string description
        = "Load the full body of an organisation skill by key. Call this when a skill below is relevant to "
          "the task. Available skills:\n";
    for (auto const& skill : skills)
        description += fmt::format("- {}: {}\n", skill->Key, skill->summary());
    return { mcp::defineTool("load_skill", description,
        { { "name", "string", "The key of the skill to load (as listed in this tool's description).", true } }) };
}

std::optional<Result<mcp::mcpResult>> SkillDelivery::call(
    Context const& context, std::string const& name, json::Object const& arguments)
{
    if (name != "load_skill")
        return std::nullopt;
    return handleLoadSkill(context, arguments);
}

mcp::mcpResult SkillDelivery::handleLoadSkill(Context const& context, json::Object const& arguments)
{
    auto const argument = mcp::textArg(arguments, "name");
    auto const key = text::trim(argument);
    if (key.empty())
        return mcp::errorResult("load_skill: 'name' argument is required");
    auto const skill = deliver(context, key);
    if (!skill)
        return mcp::errorResult("load_skill: no skill with key " + text::quote(key));
    return mcp::textResult(skillBodyWithHeader(*skill));
}

std::vector<mcp::Prompt> SkillDelivery::prompts()
{
    std::vector<mcp::Prompt> all;
    for (auto const& skill : cache_.snapshot().triggered)
        all.push_back({ skill->Key, skill->summary(), "" });
    return all;
}

std::optional<mcp::Prompt> SkillDelivery::prompt(Context const& context, std::string_view name)
{
    auto const skill = deliver(context, text::trim(name));
    if (!skill)
        return std::nullopt;
    return mcp::Prompt { skill->Key, skill->summary(), skillBodyWithHeader(*skill) };
}

// Looks up a skill and reports its delivery to the cloud. Null if it is unknown or deleted.
Skill SkillDelivery::deliver(Context const& context, std::string_view key)
{
    auto skill = cache_.get(key);
    if (!skill || skill->Deleted)
        return nullptr;
    sync_.reportSkillDelivery(context, *skill, "mcp-load");
    return skill;
}

} // namespace zelvik::skills
