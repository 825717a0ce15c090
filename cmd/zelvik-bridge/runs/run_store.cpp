#include "runs/run_store.h"

#include "base/text.h"
#include "core/saved_record.h"
#include "git/git.h"
#include "runs/worktree_removal.h"

#include <set>

namespace zelvik::runs {

namespace fs = std::filesystem;

namespace {

constexpr std::chrono::days retention(14);
constexpr std::uintmax_t largestRecord = 64 << 20;

// Whether run.json in this folder is not a record of ours.
bool belongsToProject(Path const& folder, bool isCheckout)
{
    auto const tracked = git::gitRun(Context::background(), folder, { "ls-files", "--", "run.json" });
    if (tracked && !text::isBlank(*tracked))
        return true;
    // A file that the project ignores is only possible in the user's own checkout.
    std::error_code failure;
    return isCheckout && fs::exists(fs::symlink_status(folder / "run.json", failure)) && !readRunRecord(folder);
}

} // namespace

Path RunStore::worktreesFolder() const
{
    return fs::absolute(config_.snapshot().local_data_dir).lexically_normal() / "worktrees";
}

Result<> RunStore::persistRunManifest(codeAgentRun const& run)
{
    std::lock_guard lock(saving_);
    auto const record = run.record();
    if (record.WorktreeDir.empty())
        return fail("run has no worktree");
    Path const folder = record.WorktreeDir;
    bool const isCheckout = record.Location == RunLocation::checkout;
    if (belongsToProject(folder, isCheckout))
        return {};

    Path const manifest = folder / "run.json";
    if (isCheckout)
        return replaceFile(manifest, recordText(record), Access::Ordinary);
    // Written beside the folder, because a coding tool could commit an unfinished file in it. The rename also replaces
    // a symbolic link, which replaceFile() would follow.
    Path const pending = folder.parent_path() / (folder.filename().native() + ".json");
    TRY(replaceFile(pending, recordText(record), Access::Ordinary));
    std::error_code failure;
    fs::rename(pending, manifest, failure);
    if (failure) {
        (void)removeAll(pending);
        return fail("write {}: {}", manifest.native(), failure.message());
    }
    return {};
}

void RunStore::persistRunFailure(codeAgentRun& run, Error const& error)
{
    run.change([&](RunRecord& record) {
        record.State = RunState::error;
        record.Error = error.text();
        record.FinishedAt = clock_.now();
    });
    (void)persistRunManifest(run);
}

std::optional<RunRecord> readRunRecord(Path const& folder)
{
    Path const path = folder / "run.json";
    std::error_code failure;
    if (!fs::is_regular_file(fs::symlink_status(path, failure)) || fs::file_size(path, failure) > largestRecord)
        return std::nullopt;
    auto record = json::decode<RunRecord>(readFile(path).value_or(""));
    if (!record || text::isBlank(record->ID) || record->WorktreeDir != folder)
        return std::nullopt;
    return *std::move(record);
}

void RunStore::restoreCodeAgentRuns(codeAgentRegistry& registry)
{
    std::error_code failure;
    std::set<Path> folders;
    for (auto const& entry : fs::directory_iterator(worktreesFolder(), failure)) {
        if (entry.is_directory(failure) && !entry.is_symlink(failure))
            folders.insert(entry.path());
    }
    for (auto const& folder : folders) {
        // Also without a readable record: a new run with the same number would delete the folder.
        registry.skipRunNumbersTo(runIDNumber(folder.filename().native()));
        auto record = readRunRecord(folder);
        if (!record)
            continue;
        bool const isExpired = text::isBlank(record->Location) && record->FinishedAt != Time {}
            && clock_.now() - record->FinishedAt > retention;
        if (isExpired) {
            (void)removeWorktree(*record);
            continue;
        }
        registry.skipRunNumbersTo(runIDNumber(record->ID));
        if (record->running())
            record->State = RunState::stopped;
        registry.put(std::make_shared<codeAgentRun>(*std::move(record), RunParameters {}, nullptr));
    }
}

Result<> RunStore::removeWorktree(RunRecord const& record)
{
    if (!text::isBlank(record.Location))
        return fail("the run's folder is shared");
    if (record.WorktreeDir.empty())
        return {};
    Path const folder = record.WorktreeDir;
    if (folder.parent_path() != worktreesFolder() || !folder.has_filename() || folder.filename() == "..")
        return fail("the run's folder is not one of the bridge's worktrees");

    return deleteWorktree(record.Workspace, folder);
}

} // namespace zelvik::runs
