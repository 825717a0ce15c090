#include "permission/ruleset.h"

#include <re2/re2.h>

namespace zelvik::permission {

namespace {

using namespace permissionVerdict;

std::vector<std::string> const editTools { "Write", "Edit", "MultiEdit", "NotebookEdit" };

// Also under the names that coding tools give them.
std::vector<std::string> const videoAutoAllowTools {
    "video_search_documents",
    "mcp__zelvik__video_search_documents",
    "video_link_script",
    "mcp__zelvik__video_link_script",
    "video_draft_script",
    "mcp__zelvik__video_draft_script",
    "video_transcribe",
    "mcp__zelvik__video_transcribe",
};

constexpr char reGitPush[] = R"(\bgit\s+push\b)";
constexpr char reGitProtected[]
    = R"(\bgit\s+(?:checkout|switch|reset|commit|merge|rebase)\b.*\b(?:main|master|trunk|develop|production|prod)\b)";
constexpr char reDestructiveRoot[] = R"(\brm\s+-[rf]{1,2}\b.*(\s/|\s~|\$HOME|\s/\b))";
constexpr char reSafeCommand[]
    = R"(^\s*(?:\w+=\S*\s+)*(?:npm|pnpm|yarn|npx|node|deno|bun|go|make|cargo|rustc|python3?|pip3?|pytest|jest|vitest|)"
      R"(eslint|prettier|tsc|ruff|black|gofmt|golangci-lint|ls|cat|head|tail|wc|pwd|echo|grep|rg|fd|find|mkdir|cp|mv|)"
      R"(touch|sed|awk|sort|uniq|diff|)"
      R"(git\s+(?:status|diff|add|log|branch|show|stash|restore|fetch|rev-parse))\b)";

permissionRule bashRule(char const* pattern, char const* verdict, char const* reason)
{
    return { { .Tools = { "Bash" }, .Command = std::make_shared<RE2 const>(pattern) }, verdict, reason };
}

permissionRuleset makeDefaultRuleset()
{
    ruleMatch const everything;
    ruleMatch const network { .Network = true };
    permissionRule const readInside { { .Tools = readOnlyTools, .PathScope = pathScope::insideWorktree }, allow,
        "Reading files in the worktree is safe." };
    permissionRule const readAnywhere { { .Tools = readOnlyTools }, allow, "Read-only." };
    permissionRule const editInside { { .Tools = editTools, .PathScope = pathScope::insideWorktree }, allow,
        "Edit contained to the worktree." };

    return {
        .SafetyFloor = {
            bashRule(reGitPush, deny, "The agent never pushes; promote via a reviewed pull request instead."),
            bashRule(reGitProtected, deny, "Never operate on a protected branch (main, master, ...)."),
            bashRule(reDestructiveRoot, ask, "Destructive delete outside the worktree needs your confirmation."),
            { { .PathScope = pathScope::secrets }, ask,
                "Touching credentials (.env, ~/.ssh, ~/.aws, tokens) always asks." },
            { { .Tools = editTools, .PathScope = pathScope::outsideWorktree }, ask,
                "Writing outside the isolated worktree needs your confirmation." },
        },
        .Postures = {
            { "ask",
                {
                    readInside,
                    { network, ask, "Network access is outward-facing." },
                    { everything, ask, "Ask for everything is on for this session." },
                } },
            { "auto-accept-edits",
                {
                    readInside,
                    editInside,
                    { everything, ask, "Only edits proceed automatically; confirm to continue." },
                } },
            { "auto",
                {
                    readAnywhere,
                    { { .Tools = videoAutoAllowTools }, allow, "Video Studio action within your Zelvik workspace." },
                    editInside,
                    { network, ask, "Network/web access is outward-facing." },
                    bashRule(reSafeCommand, allow, "Common build/test/dev command."),
                    { { .Tools = { "Bash" } }, ask, "Unrecognised command; confirm to run it." },
                    { everything, ask, "Outward-facing action; confirm to proceed." },
                } },
            { "auto-outward",
                {
                    readAnywhere,
                    editInside,
                    { network, allow, "Outward action - surfaced as a notice." },
                    { everything, allow, "Auto-approved; surfaced as a notice." },
                } },
        },
    };
}

} // namespace

permissionRuleset const& defaultRuleset()
{
    static permissionRuleset const& ruleset = *new permissionRuleset(makeDefaultRuleset()); // see patterns()
    return ruleset;
}

} // namespace zelvik::permission
