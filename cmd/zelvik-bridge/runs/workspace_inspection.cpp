#include "runs/workspace_inspection.h"

#include "base/crypto.h"
#include "base/text.h"
#include "git/git.h"

#include <algorithm>

namespace zelvik::runs {

namespace fs = std::filesystem;

namespace {

constexpr std::uintmax_t contentLimit = 256 << 20;

bool leavesFolder(Path const& name)
{
    return name.is_absolute() || std::ranges::find(name, Path("..")) != name.end();
}

// Adds a file's mode and content. A link counts by its target: the file behind it may be anywhere.
Result<> addFile(crypto::Sha256& digest, Path const& path, std::uintmax_t& contentLeft)
{
    std::error_code failure;
    auto const status = fs::symlink_status(path, failure);
    if (!fs::exists(status)) {
        digest.add("deleted");
        return {};
    }
    digest.add(fmt::format("{:o}", unsigned(status.permissions())));
    if (fs::is_symlink(status)) {
        digest.add(fs::read_symlink(path, failure).native());
        return {};
    }
    if (!fs::is_regular_file(status)) // a folder that is a repository of its own
        return {};
    if (auto const size = fs::file_size(path, failure); failure || size > contentLeft)
        return fail("The saved workspace is too large for automatic inspection");
    else
        contentLeft -= size;
    digest.add(TRY(readFile(path)));
    return {};
}

} // namespace

Result<WorkspaceInspection> inspectAutomationWorkspace(Context const& context, RunRecord const& run)
{
    if (!text::isOneOf(run.State, { RunState::stopped, RunState::done }) || run.WorktreeDir.empty())
        return fail("The stopped workspace is not available for inspection");
    Path const folder = run.WorktreeDir;
    auto const head = TRY(git::gitRun(context, folder, { "rev-parse", "HEAD" }));
    auto const listed
        = TRY(git::gitRun(context, folder, { "ls-files", "-z", "--cached", "--others", "--exclude-standard" }));
    auto const staged = TRY(git::gitRun(context, folder, { "diff", "--cached", "--binary", "HEAD" }));

    auto names = text::split(listed, '\0');
    std::erase(names, "");
    std::ranges::sort(names);
    crypto::Sha256 digest;
    digest.add(head);
    digest.add(staged);
    auto contentLeft = contentLimit;
    for (auto const name : names) {
        TRY(context.check());
        if (leavesFolder(name))
            return fail("Invalid retained workspace path");
        digest.add(name);
        digest.add({ "\0", 1 });
        TRY(addFile(digest, folder / name, contentLeft));
    }
    WorkspaceInspection inspection { .fingerprint = digest.hex() };
    inspection.report = json::encode(
        json::Object { { "workspacePresent", true }, { "state", run.State }, { "head", text::trim(head) },
            { "filesInspected", names.size() }, { "workspaceFingerprint", inspection.fingerprint } });
    return inspection;
}

} // namespace zelvik::runs
