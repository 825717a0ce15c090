// The log line that tells how a chat prompt is made up, without any of its text.
#pragma once

#include "agentchat/chat_prompt.h"
#include "skills/companion_skills.h"
#include "skills/skill_cache.h"

namespace zelvik::agentchat {

using InstalledSkills = std::map<std::string, skills::cliManagedSkill>; // by key

// The always-on skills are listed because they reach the tool beside the prompt: through MCP, or as files that the
// companion tool has installed.
std::string formatCLIChatPromptDiagnostics(std::string_view cli, std::string_view conversationID,
    cliChatPromptDiagnostics const&, std::vector<skills::Skill> const& alwaysOn, InstalledSkills const&);

} // namespace zelvik::agentchat
