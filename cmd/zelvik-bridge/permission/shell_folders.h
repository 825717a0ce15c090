// Where the commands of a shell run: what "cd", "pushd" and "popd" do, as far as their text tells.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik::permission {

struct Step;

// Where a path leads from the folder. Empty if nobody knows.
std::string pathFrom(std::string_view folder, std::string_view path);

struct ShellFolders {
    std::vector<std::string> stack; // the current folder, then those to which popd returns; empty texts if nobody knows
    std::string previous;           // to which "cd -" returns
};

// Follows the changes in one command line.
class FolderChanges {
public:
    // Relative folders lie in the worktree.
    FolderChanges(std::string_view line, std::string_view worktree)
        : line_(line)
        , worktree_(worktree)
    {
    }

    // What a "cd", "pushd" or "popd" makes of the folders.
    ShellFolders apply(Step const&, ShellFolders);

private:
    std::string folderFrom(ShellFolders const&, Step const& cd) const;
    bool isMissing(std::filesystem::path const&, std::string_view cd) const;

    std::string_view const line_;
    std::filesystem::path const worktree_;
    int count_ = 0;
};

} // namespace zelvik::permission
