#include "git/prepared_workspaces.h"

#include "base/text.h"
#include "git/remote_url.h"
#include "git/workspace.h"
#include "platform/system.h"

#include <set>

namespace zelvik::git {

std::string codeAgentWorkspacesRoot()
{
    return std::string(text::trim(environment("CODE_AGENT_WORKSPACES_ROOT")));
}

Path findPreparedWorkspace(Context const& context, std::string_view repoURL)
{
    Path const root = codeAgentWorkspacesRoot();
    if (root.empty() || gitRemoteHostPath(repoURL).empty())
        return {};
    std::error_code failure;
    auto const name = repoLastSegment(repoURL);
    if (!text::isOneOf(name, { "", ".", ".." }) && isCheckoutOf(context, root / name, repoURL))
        return root / name;
    std::set<Path> folders;
    for (auto const& entry : std::filesystem::directory_iterator(root, failure)) {
        if (entry.is_directory(failure))
            folders.insert(entry.path());
    }
    for (auto const& folder : folders) {
        if (isCheckoutOf(context, folder, repoURL))
            return folder;
    }
    return {};
}

Result<std::string> resolvePreparedWorkspaceBase(
    Context const& context, Path const& checkout, std::string_view, std::string_view expectedSHA)
{
    std::string const commit(text::trim(expectedSHA));
    if (commit.empty())
        return fail("the prepared workspace sync did not provide an expected base commit");
    if (isUnsafeName(commit))
        return fail("prepared workspace commit {} is unavailable: it is not a commit", commit);
    if (auto const found = gitRun(context, checkout, { "cat-file", "-e", commit + "^{commit}" }); !found)
        return fail("prepared workspace commit {} is unavailable: {}", commit, gitMessage(found.error()));
    return commit;
}

} // namespace zelvik::git
