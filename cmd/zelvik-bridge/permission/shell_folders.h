// Where the commands of a shell run: what "cd", "pushd" and "popd" do, as far as their text tells.
#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

namespace zelvik::permission {

struct Step;

// Where a path leads from the folder. Empty if nobody knows.
std::string pathFrom(std::string_view folder, std::string_view path);

struct ShellFolder {
    std::string path;                               // empty if nobody knows
    std::string previous;                           // to which "cd -" returns
    std::shared_ptr<ShellFolder const> pushed = {}; // to which "popd" returns; may be null
};

// What a command leaves to those that follow it.
using Shell = std::shared_ptr<ShellFolder const>;

// Follows the changes in one command line.
class FolderChanges {
public:
    // Relative folders lie in the worktree.
    FolderChanges(std::string_view line, std::string_view worktree)
        : line_(line)
        , worktree_(worktree)
    {
    }

    // Where a "cd", "pushd" or "popd" leads. Only their usual forms are followed; behind others, such as "pushd +1",
    // the shell counts as outside the worktree, so that the user is asked about changes there.
    ShellFolder follow(Step const&, Shell const&);

private:
    bool isMissing(std::filesystem::path const&, std::string_view cd) const;

    std::string_view const line_;
    std::filesystem::path const worktree_;
    int count_ = 0;
};

} // namespace zelvik::permission
