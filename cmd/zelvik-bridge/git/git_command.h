// How git is started. Only for the sources of this folder; others use git/git.h.
#pragma once

#include "git/git.h"
#include "platform/child_process.h"

#include <map>

namespace zelvik::git {

// The command with all that keeps files in the folder from choosing a program.
Result<Command> gitCommand(Context const&, Path const& folder, GitOptions const&, std::vector<std::string> arguments);

// Variables that give git these settings, in addition to those that its GIT_CONFIG_COUNT counts already.
std::map<std::string, std::string> settingVariables(
    std::string_view inheritedCount, std::vector<std::pair<std::string, std::string>> const& settings);

// Adds settings to those that the environment already has for git.
void addSettings(
    std::vector<std::string>& environment, std::vector<std::pair<std::string, std::string>> const& settings);

// For gitMessage(): the error of a git command that has failed, and what it wrote.
Error failureOf(Exit, std::string_view message);

} // namespace zelvik::git
