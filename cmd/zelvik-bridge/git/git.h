// Runs git, the version control program.
//
// A coding tool, a container or a downloaded repository may have written the files in the folder. So git runs no
// program that these files choose:
// - No hooks, which projects can keep among their files, and no file system monitor.
// - The filters that .gitattributes names (such as Git LFS) run outside the folder, where they find no scripts of it.
// - Diffs are made by git itself. No command that we use merges two changes of a file, so merge drivers never run.
// The ".git" file of a worktree and repositories inside it need care before: see git/linked_worktree.h and
// runs/worktree_commit.h.
//
// The output doesn't depend on the user's display settings either.
#pragma once

#include "base/context.h"
#include "platform/files.h"

#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik::git {

struct GitOptions {
    std::vector<std::string> environment; // "NAME=value", added to ours
    std::string input;                    // for standard input
    bool runHooks = false;                // only for commands in the user's own checkout that publish something
};

// Git's standard output, unchanged. Its warnings are on standard error and never part of it. If git fails, the error is
// "exit status <n>", and gitMessage() says what git wrote. Git is killed when the context ends.
//
// Git reads an argument that starts with "-" as an option: check names that come from outside (isUnsafeName), or put
// them after "--".
Result<std::string> gitRun(Context const&, Path const& folder, std::vector<std::string> arguments);
Result<std::string> gitRunEnv(
    Context const&, Path const& folder, GitOptions const&, std::vector<std::string> arguments);

// The same for output of any size, which is passed on in pieces as git writes it.
Result<> gitStream(Context const&, Path const& folder, std::vector<std::string> arguments,
    std::function<void(std::string_view piece)> const& onOutput);

// Everything that the failed git command wrote, trimmed; or the error's text if git did not run. It can contain
// addresses with passwords: see sanitizeCodeAgentGitDiagnostic().
std::string gitMessage(Error const&);

// "<error> (<message>)", for callers that report both.
Error withGitMessage(Error const&);

// For commands that use the network: git and its helpers fail instead of asking for a password in a terminal. Git still
// calls the user's GIT_ASKPASS or SSH_ASKPASS program: that may know the password, or open a window.
std::vector<std::string> const& nonInteractiveEnvironment();

// Keeps git, also when other programs of ours run it, from searching for a repository above this folder. Otherwise a
// worktree that has lost its ".git" file would count as a part of a repository further up, such as the home folder, and
// be committed there. Call it before starting any thread.
Result<> limitGitSearch(Path const& folder);

// Hides addresses, local paths and secrets in a message that is logged or shown.
std::string sanitizeCodeAgentGitDiagnostic(std::string_view message);

} // namespace zelvik::git
