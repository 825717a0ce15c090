#include "permission/rules.h"

#include "base/text.h"
#include "permission/command_actions.h"
#include "permission/tool_names.h"

#include <algorithm>
#include <re2/re2.h>

namespace zelvik::permission {
namespace {

std::shared_ptr<RE2 const> pattern(char const* text)
{
    return std::make_shared<RE2>(text);
}

std::vector<std::string> names(auto const& tools)
{
    return { std::begin(tools), std::end(tools) };
}

// No pattern reaches into the next command: "git switch -c a && go run main.go" touches no protected branch.
std::vector<permissionRule> defaultSafetyFloor()
{
    std::vector<std::string> const bash { "Bash" };
    return {
        { { .Tools = bash, .Command = pattern(R"(\bgit\s+(?:subtree\s+)?push\b)") }, Verdict::deny,
            "The agent never pushes; promote via a reviewed pull request instead." },
        { { .Tools = bash,
              .Command = pattern(R"(\bgit\s+(?:checkout|switch|reset|commit|merge|rebase)\b[^;&|\n]*)"
                                 R"(\b(?:main|master|trunk|develop|production|prod)\b)") },
            Verdict::deny, "Never operate on a protected branch (main, master, ...)." },
        { { .Tools = bash, .Command = pattern(sharedWorkPattern) }, Verdict::ask,
            "Stashes and branches are shared with your own checkout, so this needs your confirmation." },
        { { .Tools = bash, .Command = pattern(R"(\brm\s+-[rf]{1,2}\b[^;&|>\n]*(\s/|\s~|\$HOME|\s/\b))") }, Verdict::ask,
            "Destructive delete outside the worktree needs your confirmation." },
        { { .PathScope = PathScope::secrets }, Verdict::ask,
            "Touching credentials (.env, ~/.ssh, ~/.aws, tokens) always asks." },
        { { .Tools = names(editTools), .PathScope = PathScope::outsideWorktree }, Verdict::ask,
            "Writing outside the isolated worktree needs your confirmation." },
    };
}

// The common tools for building, testing and looking around, behind assignments such as CI=1.
constexpr char safeCommand[]
    = R"(^\s*(?:\w+=\S*\s+)*(?:npm|pnpm|yarn|npx|node|deno|bun|go|make|cargo|rustc|python3?|pip3?|pytest|jest|vitest)"
      R"(|eslint|prettier|tsc|ruff|black|gofmt|golangci-lint|ls|cat|head|tail|wc|pwd|echo|grep|rg|fd|find|mkdir|cp|mv)"
      R"(|touch|sed|awk|sort|uniq|diff|git\s+(?:status|diff|add|log|branch|show|stash|restore|fetch|rev-parse))\b)";

permissionRuleset makeDefaultRuleset()
{
    ruleMatch const readingInside { .Tools = names(readOnlyTools), .PathScope = PathScope::insideWorktree };
    ruleMatch const reading { .Tools = names(readOnlyTools) };
    ruleMatch const editingInside { .Tools = names(editTools), .PathScope = PathScope::insideWorktree };
    ruleMatch const network { .Network = true };
    ruleMatch const anything;

    permissionRuleset rules { .SafetyFloor = defaultSafetyFloor() };
    rules.Postures[Posture::ask] = {
        { readingInside, Verdict::allow, "Reading files in the worktree is safe." },
        { network, Verdict::ask, "Network access is outward-facing." },
        { anything, Verdict::ask, "Ask for everything is on for this session." },
    };
    rules.Postures[Posture::acceptEdits] = {
        { readingInside, Verdict::allow, "Reading files in the worktree is safe." },
        { editingInside, Verdict::allow, "Edit contained to the worktree." },
        { anything, Verdict::ask, "Only edits proceed automatically; confirm to continue." },
    };
    rules.Postures[Posture::automatic] = {
        { reading, Verdict::allow, "Read-only." },
        { { .Tools = names(videoAutoAllowTools) }, Verdict::allow,
            "Video Studio action within your Zelvik workspace." },
        { editingInside, Verdict::allow, "Edit contained to the worktree." },
        { network, Verdict::ask, "Network/web access is outward-facing." },
        { { .Tools = { "Bash" }, .Command = pattern(safeCommand) }, Verdict::allow, "Common build/test/dev command." },
        { { .Tools = { "Bash" } }, Verdict::ask, "Unrecognised command; confirm to run it." },
        { anything, Verdict::ask, "Outward-facing action; confirm to proceed." },
    };
    rules.Postures[Posture::outward] = {
        { reading, Verdict::allow, "Read-only." },
        { editingInside, Verdict::allow, "Edit contained to the worktree." },
        { network, Verdict::allow, "Outward action - surfaced as a notice." },
        { anything, Verdict::allow, "Auto-approved; surfaced as a notice." },
    };
    return rules;
}

permissionRule const* firstMatch(std::vector<permissionRule> const& rules, permissionSignals const& signals)
{
    auto const rule = std::ranges::find_if(rules, [&](auto const& each) { return each.Match.matches(signals); });
    return rule == rules.end() ? nullptr : &*rule;
}

// What runs unasked does so behind "cd folder &&" too, if the folder is in the worktree.
permissionRule const* decide(std::vector<permissionRule> const& rules, permissionSignals const& signals)
{
    auto const* rule = firstMatch(rules, signals);
    if (signals.BehindFolder.empty() || !signals.FoldersOutside.empty() || (rule && rule->Verdict != Verdict::ask))
        return rule;
    auto alone = signals;
    alone.Script = signals.BehindFolder;
    auto const* allowing = firstMatch(rules, alone);
    return allowing && allowing->Verdict == Verdict::allow ? allowing : rule;
}

int strictness(std::string_view verdict)
{
    return verdict == Verdict::deny ? 2 : verdict == Verdict::ask;
}

} // namespace

bool ruleMatch::matches(permissionSignals const& signals) const
{
    return (Tools.empty() || isAmongTools(signals.Tool, Tools))
        && (PathScope.empty() || std::ranges::count(signals.PathScopes, PathScope))
        && (!Network || *Network == signals.Network) && (!Command || RE2::PartialMatch(signals.Script, *Command))
        && (SizeOver <= 0 || signals.WriteSize > SizeOver);
}

RuleResult permissionRuleset::evaluate(std::string_view posture, permissionSignals const& signals) const
{
    auto const own = Postures.find(normalizePosture(posture));
    auto const* rule = firstMatch(SafetyFloor, signals);
    if (!rule && own != Postures.end())
        rule = decide(own->second, signals);
    auto result = rule ? RuleResult { rule->Verdict, rule->Reason }
                       : RuleResult { Verdict::ask, "No matching rule; asking to be safe." };
    for (auto const& step : signals.Steps) {
        if (auto const* stricter = firstMatch(SafetyFloor, step);
            stricter && strictness(stricter->Verdict) > strictness(result.Verdict))
            result = { stricter->Verdict, stricter->Reason };
    }
    return result;
}

std::vector<std::string> permissionRuleset::sessionSignatures(
    std::string_view posture, permissionSignals const& signals) const
{
    auto asked = signals;
    auto folders = std::exchange(asked.FoldersOutside, {});
    if (!folders.empty() && evaluate(posture, asked).Verdict == Verdict::allow)
        asked.Kinds = std::move(folders);
    return permission::sessionSignatures(asked);
}

permissionRuleset const& defaultRuleset()
{
    static permissionRuleset const rules = makeDefaultRuleset();
    return rules;
}

permissionRuleset rulesetInForce(std::string_view json)
{
    if (text::isBlank(json))
        return defaultRuleset();
    auto rules = parseRuleset(json);
    if (!rules)
        return defaultRuleset();
    auto const& floor = defaultRuleset().SafetyFloor;
    rules->SafetyFloor.insert(rules->SafetyFloor.begin(), floor.begin(), floor.end());
    return *std::move(rules);
}

} // namespace zelvik::permission
