// What a shell command does, as far as its text tells. Permission rules judge each of its steps by itself.
#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik::permission {

struct CommandActions {
    // The commands that run, also those in the arguments of others. Git's are without its global options, as in
    // "git push" for `sudo git -C . "push"`. Those that can only look around or wait are left out.
    std::vector<std::string> steps;

    // What the user allows with the command, such as "git status" and "rm". Never empty.
    std::set<std::string> kinds;

    // The strongest scope of the files that it changes; empty if all of them lie inside the worktree.
    std::string_view changedScope;

    // False if only running it can tell what it does.
    bool isUnderstood = true;
};

// The command starts in the folder, or in the worktree if that is empty.
CommandActions readCommand(std::string_view command, std::string_view worktree, std::string_view folder);

// The steps that take or drop a stash, delete, move or overwrite a branch, or remove a worktree. All worktrees of a
// repository share these, so such a step can lose work that isn't the run's.
inline constexpr char sharedWorkPattern[]
    = R"(^git (?:stash (?:-\S+ )*(?:pop|apply|drop|clear|branch)\b)"
      R"(|branch\b.* -(?:[a-zA-Z]*[cCdDfmM]|-(?:cop|d|forc|mo)))"
      R"(|(?:checkout|switch|worktree)\b.* -(?:[a-zA-Z]*[BC]|-force-c)|update-ref\b|reflog (?:delete|expire)\b)"
      R"(|worktree (?:move|remove)\b|fetch\b.* \+?(?:[^\s:@=]|@[^\w\s:])*@?:\w))";

} // namespace zelvik::permission
