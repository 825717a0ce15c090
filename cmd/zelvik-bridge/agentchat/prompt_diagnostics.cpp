/*
 * Builds one line of key=value pairs from sizes, counts, a hash and the titles of skills. The
 * always-on skills are divided into those with an identical installed copy and the rest, and then
 * both groups and the total are described in the same form.
 */
#include "agentchat/prompt_diagnostics.h"

#include "base/text.h"

namespace zelvik::agentchat {
namespace {

// Version, ID and content hash all have to agree with the entry under the skill's key. A skill
// whose installed copy differs in one of them is therefore listed in the MCP group.
bool isInstalled(skills::cachedSkill const& skill, InstalledSkills const& installed)
{
    auto const found = installed.find(skill.Key);
    return found != installed.end()
        && found->second == skills::cliManagedSkill { skill.Version, skill.ID, skill.ContentHash };
}

std::string describe(std::string_view group, std::vector<skills::Skill> const& members)
{
    std::size_t bytes = 0;
    std::vector<std::string> names;
    for (auto const& skill : members) {
        bytes += skill->Body.size();
        names.push_back(text::quote(skill->title()));
    }
    // One skill titled Tone with a body of 5 bytes in the group "mcp" gives: mcp_count=1
    // mcp_body_bytes=5 mcp_names=["Tone"]. The quotes keep titles with blanks apart.
    return fmt::format(
        "{0}_count={1} {0}_body_bytes={2} {0}_names=[{3}]", group, members.size(), bytes, text::join(names, " "));
}

} // namespace

std::string formatCLIChatPromptDiagnostics(std::string_view cli, std::string_view conversationID,
    cliChatPromptDiagnostics const& prompt, std::vector<skills::Skill> const& alwaysOn,
    InstalledSkills const& installed)
{
    std::vector<skills::Skill> cliManaged;
    std::vector<skills::Skill> mcp;
    // Each skill goes into exactly one group, so the two counts add up to the total.
    for (auto const& skill : alwaysOn)
        (isInstalled(*skill, installed) ? cliManaged : mcp).push_back(skill);

    return fmt::format("cli={} conversation={} transport={} prompt_bytes={} prompt_sha256={} messages={} included={} "
                       "user_bytes={} assistant_bytes={} system_bytes={} identity_bytes={} grounding_bytes={} "
                       "transcript_bytes={} {} {} {} skills_in_process_prompt=false",
        cli, conversationID, cli == "codex" ? "stdin" : "argv", prompt.PromptBytes, prompt.PromptSHA256,
        prompt.MessageCount, prompt.IncludedMessages, prompt.UserBytes, prompt.AssistantBytes, prompt.SystemBytes,
        prompt.IdentityBytes, prompt.GroundingBytes, prompt.TranscriptBytes, describe("always_on_total", alwaysOn),
        describe("mcp_always_on", mcp), describe("cli_managed_always_on", cliManaged));
}

} // namespace zelvik::agentchat
