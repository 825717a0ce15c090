// What a shell command does, as far as its text tells. Permission rules judge each of its steps by itself.
#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik::permission {

struct CommandActions {
    // The commands that run, also those in the arguments of others, without their quotes. Git's are there without its
    // global options too, as in "git push" for `sudo git -C . "push"`.
    std::vector<std::string> steps;

    // What the user allows with the command: its programs, such as "git status" and "npm". Never empty.
    std::set<std::string> kinds;

    // The part of the command behind "cd folder &&", and those of such folders that lie outside the worktree.
    std::string_view behindFolder;
    std::vector<std::string> foldersOutside;

    bool changesOutside = false; // files outside the worktree, as far as is known

    // False if only running it can tell what else it does.
    bool isUnderstood = true;
};

// The command starts in the folder, or in the worktree if that is empty.
CommandActions readCommand(std::string_view command, std::string_view worktree, std::string_view folder);

// The steps that drop a stash, move or overwrite a branch, delete one that isn't merged, or remove a worktree. All
// worktrees of a repository share these, so such a step can lose work that isn't the run's.
inline constexpr char sharedWorkPattern[] = R"(^git (?:stash (?:-\S+ )*(?:pop|drop|clear|branch)\b)"
                                            R"(|branch\b[^;&|\n]* -(?:[a-zA-Z]*[CDfmM]|-(?:forc|mo)))"
                                            R"(|(?:checkout|switch|worktree)\b[^;&|\n]* -(?:[a-zA-Z]*[BC]|-force-c))"
                                            R"(|update-ref\b|reflog (?:delete|expire)\b|worktree (?:move|remove)\b)"
                                            R"(|filter-(?:branch|repo)\b)"
                                            R"(|fetch\b[^;&|\n]* \+?(?:[^\s:@=]|@[^\w\s:])*@?:\w))";

} // namespace zelvik::permission
