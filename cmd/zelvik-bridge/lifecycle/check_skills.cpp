/*
 * Turns the ids of check skills into outcomes. The skills are fetched once, then each id is looked
 * up and judged by itself, on a text made of the supplementary guidance, the check's instructions,
 * the build output and the diff. What goes wrong on the way becomes the outcome of that check, so
 * the remaining ones still get their turn.
 */
#include "lifecycle/check_skills.h"

#include "base/text.h"
#include "lifecycle/check_prompt.h"
#include "lifecycle/review_context.h"

#include <algorithm>

namespace zelvik::lifecycle {

namespace {

using completions::Skill;
using runs::checkSkillOutcome;

// A check with a blank name and ID 7 is called "skill 7".
std::string nameOf(Skill const& check)
{
    auto const name = text::trim(check.Name);
    return name.empty() ? fmt::format("skill {}", check.ID) : std::string(name);
}

Result<std::vector<Skill>> fetchCheckSkills(Context const& context, completions::orgSkillFetcher const& fetcher)
{
    // No fetcher means an empty list and no error, so each requested id is later reported as not
    // available.
    if (!fetcher)
        return {};
    auto skills = TRY(fetcher(context));
    // Only a skill without both name and instructions is dropped. One with a name alone stays and
    // is judged with the replacement text in buildCheckContext().
    std::erase_if(skills, [](Skill const& skill) { return text::isBlank(skill.Name) && text::isBlank(skill.Body); });
    return skills;
}

std::string buildCheckContext(Skill const& check, CheckRequest const& request, std::vector<Skill> const& skills)
{
    auto input = skillsSection(skills);
    if (!input.empty())
        input += '\n';
    // The heading has to begin with CHECK, the word by which checkPrompt refers to the
    // instructions. The replacement text asks for MUST-FIX, so that a check without instructions
    // doesn't pass by default.
    input += promptSection(fmt::format("CHECK - {}:", nameOf(check)), check.Body, { unlimited, 32'000 },
        "(this check has no instructions, so it cannot be judged: report MUST-FIX)");
    input += '\n';
    input += promptSection(
        "BUILD AND TEST OUTPUT:", request.verification, { 120, 16'000 }, "(no verification output was captured)");
    input += '\n';
    input += promptSection("GIT DIFF UNDER CHECK:", request.diff, { 800, 32'000 }, emptyDiff);
    return input;
}

checkSkillOutcome notRun(std::uint64_t id, std::string reason)
{
    return { .SkillID = id, .Reason = std::move(reason), .NotRun = true };
}

checkSkillOutcome checkOutcomeFrom(Skill const& check, reviewResult const& result)
{
    // Comes first, because a judgement that failed has no verdict to go by.
    if (result.Failure)
        return notRun(check.ID, "this check could not run on the device: " + result.Failure->text());
    if (result.Verdict == gateVerdict::pass)
        return { check.ID, true, "" };
    std::vector<std::string> messages;
    for (auto const& finding : result.Findings) {
        // Minor findings are left out of the reason but don't turn the verdict into a pass. For a
        // check "Docs" with a major finding A, a minor B and a blocker C, the reason is "Docs: A;
        // C". With B alone, it says that no finding was named.
        if (finding.Severity != "minor")
            messages.emplace_back(text::trim(finding.Message));
    }
    return { check.ID, false,
        messages.empty() ? nameOf(check) + " flagged the change without naming a finding"
                         : fmt::format("{}: {}", nameOf(check), text::join(messages, "; ")) };
}

} // namespace

std::vector<checkSkillOutcome> runCheckSkillsWithFetcher(
    Context const& context, completions::Completions& completions, runs::codeAgentRun& run, CheckRequest const& request)
{
    if (request.skillIDs.empty())
        return {};
    auto const checks = fetchCheckSkills(context, request.fetcher);
    std::vector<checkSkillOutcome> outcomes;
    // An id that is given twice is judged twice, which keeps one outcome for each position.
    for (auto const id : request.skillIDs) {
        // A failed fetch is tested inside the loop, so that each id gets the error as its reason.
        if (!checks) {
            outcomes.push_back(notRun(id, "this check could not be loaded on the device: " + checks.error().text()));
            continue;
        }
        auto const check = std::ranges::find(*checks, id, &Skill::ID);
        if (check == checks->end()) {
            outcomes.push_back(notRun(id, "this check is not available on the device"));
            continue;
        }
        auto const buildInput = [&](auto const& skills) { return buildCheckContext(*check, request, skills); };
        outcomes.push_back(checkOutcomeFrom(*check,
            runLifecycleJudgement(
                context, completions, run, { "run it", checkPrompt, buildInput, request.contextSkills })));
    }
    return outcomes;
}

} // namespace zelvik::lifecycle
