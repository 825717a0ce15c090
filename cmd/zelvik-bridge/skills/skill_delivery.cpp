/*
 * Offers the cached skills to an assistant and tells the cloud which ones were handed out.
 * Always-on skills go out as one instruction text; on-demand skills are listed by load_skill and
 * as prompts, and both of these get a body through deliver. Reads go through cache(), which first
 * lets the sync notice a changed account. The two listings are linked: if the instruction text
 * exceeds the limit, load_skill lists the always-on skills too.
 */
#include "skills/skill_delivery.h"

#include "base/text.h"
#include "skills/companion_skills.h"

namespace zelvik::skills {

namespace {

// Claude Code passes on only the first 2048 characters of a server's instructions and of a tool's description.
constexpr std::size_t maxPassedOn = 2048;

constexpr std::string_view instructionsStart = "# Organisation skills (always-on)\n\n"
                                               "The following operational instructions are maintained in Zelvik and "
                                               "apply to every conversation on this server.\n";

// The limit is compared with the size in bytes, so a text with multi-byte characters gets the
// notice somewhat earlier than its length in characters requires.
std::string instructionsOf(std::vector<Skill> const& skills)
{
    std::string text(instructionsStart);
    for (auto const& skill : skills) {
        text += fmt::format("\n---\n\n## {}\n\n", skill->title());
        if (!skill->Description.empty())
            text += fmt::format("_{}_\n\n", skill->Description);
        text.append(text::trim(skill->Body)).append("\n");
    }
    if (text.size() <= maxPassedOn)
        return text;
    std::string keys;
    for (auto const& skill : skills)
        keys += fmt::format("{}{}", keys.empty() ? "" : ", ", text::quote(skill->Key));
    // Goes right after the introduction, because the end of the text is what gets cut off.
    text.insert(instructionsStart.size(),
        fmt::format(
            "\nThey may be cut off here. Before your first answer, load each one that you can't read to its end "
            "with the tool load_skill: {}\n",
            keys));
    return text;
}

std::string skillBodyWithHeader(cachedSkill const& skill)
{
    return fmt::format("# {}\n\n_Skill {} from Zelvik, version {}._\n\n{}", skill.title(), text::quote(skill.Key),
        skill.Version, text::trim(skill.Body));
}

} // namespace

std::string SkillDelivery::alwaysOnInstructions(Context const& context)
{
    // A client sends "initialize" only once, right after starting this process, usually during the first refresh.
    sync_.followSignIn();
    // After two seconds the instructions are made from whatever the cache has by then, which may
    // be the shared copy or nothing.
    sync_.awaitAlwaysOn(context, std::chrono::seconds(2));
    auto const skills = cache().snapshot().alwaysOn;
    if (skills.empty())
        return {};

    auto const config = config_.snapshot();
    auto const installed = cliManagedSkills(companionFolder(), config.api_base, config.tenant_id);
    std::vector<Skill> included;
    for (auto const& skill : skills) {
        auto const file = installed.find(skill->Key);
        // Version, ID and hash are compared together, so an outdated file doesn't hide a newer
        // skill: with version 2 installed and version 3 cached, the skill stays in the text.
        if (file != installed.end()
            && file->second == cliManagedSkill { skill->Version, skill->ID, skill->ContentHash })
            continue;
        included.push_back(skill);
    }
    if (included.empty())
        return {};
    auto text = instructionsOf(included);
    // Moves the list away, so the text has to be made before.
    report(std::move(included), "mcp-instructions");
    return text;
}

std::vector<mcp::toolDefinition> SkillDelivery::definitions(Context const&)
{
    auto const [alwaysOn, triggered] = cache().snapshot();
    auto offered = triggered;
    // Measures all always-on skills, also those that alwaysOnInstructions leaves out because they
    // are installed as files.
    if (instructionsOf(alwaysOn).size() > maxPassedOn)
        offered.insert(offered.end(), alwaysOn.begin(), alwaysOn.end());
    if (offered.empty())
        return {};
    std::string const purpose = "Load the full body of an organisation skill by key. Call this when a skill below is "
                                "relevant to the task. ";
    std::string available = "Available skills:\n";
    for (auto const& skill : offered)
        available += fmt::format("- {}: {}\n", skill->Key, skill->summary());
    // The purpose takes 106 characters and the heading 18, so the lines of the skills may take
    // 1924 before the whole list moves to the description of the argument.
    bool const isLong = purpose.size() + available.size() > maxPassedOn; // the text of an argument is never cut
    return { mcp::defineTool("load_skill", isLong ? purpose : purpose + available,
        { { "name", "string",
            isLong ? "The key of the skill to load. " + available
                   : "The key of the skill to load (as listed in this tool's description).",
            true } }) };
}

std::optional<Result<mcp::mcpResult>> SkillDelivery::call(
    Context const&, std::string const& name, json::Object const& arguments)
{
    // An empty optional means that the tool isn't handled here; a failed load_skill instead gives
    // a result that carries the error.
    if (name != "load_skill")
        return std::nullopt;
    return handleLoadSkill(arguments);
}

mcp::mcpResult SkillDelivery::handleLoadSkill(json::Object const& arguments)
{
    auto const argument = mcp::textArg(arguments, "name");
    // Surrounding white space is dropped, but case counts: the lookup takes the key as it is.
    auto const key = text::trim(argument);
    if (key.empty())
        return mcp::errorResult("load_skill: 'name' argument is required");
    auto const skill = deliver(key);
    if (!skill)
        return mcp::errorResult("load_skill: no skill with key " + text::quote(key));
    return mcp::textResult(skillBodyWithHeader(*skill));
}

std::vector<mcp::Prompt> SkillDelivery::prompts()
{
    std::vector<mcp::Prompt> all;
    for (auto const& skill : cache().snapshot().triggered)
        all.push_back({ skill->Key, skill->summary(), "" });
    return all;
}

std::optional<mcp::Prompt> SkillDelivery::prompt(Context const&, std::string_view name)
{
    // Also finds always-on skills, though prompts() doesn't list them.
    auto const skill = deliver(text::trim(name));
    if (!skill)
        return std::nullopt;
    return mcp::Prompt { skill->Key, skill->summary(), skillBodyWithHeader(*skill) };
}

// Looks up a skill and reports its delivery to the cloud. Null if it is unknown or deleted.
Skill SkillDelivery::deliver(std::string_view key)
{
    // get returns tombstones too, so a deleted skill has to be refused here.
    auto skill = cache().get(key);
    if (!skill || skill->Deleted)
        return nullptr;
    report({ skill }, "mcp-load");
    return skill;
}

// In the background, so that nobody waits for the cloud.
void SkillDelivery::report(std::vector<Skill> skills, std::string_view action)
{
    // The task owns its skills, but refers to sync_ and to the characters of action, so both must
    // outlive it. The callers pass string literals as action.
    tasks_.start("skill delivery reports", [&sync = sync_, skills = std::move(skills), action](Context const& context) {
        for (auto const& skill : skills)
            sync.reportSkillDelivery(context, *skill, action);
    });
}

} // namespace zelvik::skills
