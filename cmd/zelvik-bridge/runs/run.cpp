#include "runs/run.h"

#include "git/workspace.h"

namespace zelvik::runs {

std::string noteOnFolder(RunRecord const& run)
{
    bool const isWorktree = !run.WorktreeDir.empty() && run.Location != RunLocation::checkout;
    if (!isWorktree || !isFile(Path(run.WorktreeDir) / ".gitmodules"))
        return {};
    if (!run.Transport.empty()) // git can't fetch anything into the repository, which a container can't change
        return "The folders of this project's git submodules are empty here and stay so. Leave them as they are.\n\n";
    return "The folders of this project's git submodules are empty until you run \"git submodule update --init\".\n\n";
}

codeAgentRun::codeAgentRun(RunRecord record, RunParameters parameters, std::function<void()> cancel)
    : id_(record.ID)
    , workspaceKey_(
          record.Location == RunLocation::checkout ? git::workspaceKey(git::checkoutOf(record.Workspace)) : "")
    , record_(std::move(record))
    , parameters_(std::move(parameters))
    , cancel_(std::move(cancel))
{
}

RunRecord codeAgentRun::record() const
{
    std::lock_guard lock(mutex_);
    return record_;
}

RunParameters codeAgentRun::parameters() const
{
    std::lock_guard lock(mutex_);
    return parameters_;
}

std::string codeAgentRun::prompt() const
{
    auto const record = this->record();
    auto const context = parameters().context;
    return fmt::format("{}{}{}{}", noteOnFolder(record), context, context.empty() ? "" : "\n\n", record.Task);
}

void codeAgentRun::change(std::function<void(RunRecord&)> const& function)
{
    std::lock_guard lock(mutex_);
    function(record_);
}

void codeAgentRun::changeParameters(std::function<void(RunParameters&)> const& function)
{
    std::lock_guard lock(mutex_);
    function(parameters_);
}

Result<codeAgentRun::LifecycleLock> codeAgentRun::lockLifecycle(Context const& context)
{
    auto held = TRY(lifecycle_.acquire(context, {}));
    // The lock refers to this run, so it keeps the run alive.
    return LifecycleLock(held.get(), [self = shared_from_this(), held](void*) mutable { held.reset(); });
}

Result<codeAgentRun::LifecycleLock> codeAgentRun::tryLockResume(Context const& context)
{
    auto held = TRY(lockLifecycle(context));
    return record().running() ? nullptr : held;
}

bool codeAgentRun::hasTask() const
{
    std::lock_guard lock(mutex_);
    return cancel_ != nullptr;
}

bool codeAgentRun::cancel()
{
    std::function<void()> cancel;
    {
        std::lock_guard lock(mutex_);
        if (!record_.running() || !cancel_)
            return false;
        cancel = cancel_;
    }
    cancel();
    return true;
}

void codeAgentRun::setCancel(std::function<void()> cancel)
{
    std::lock_guard lock(mutex_);
    cancel_ = std::move(cancel);
}

void codeAgentRun::recordLifecycleEvidence(lifecycleStageEvidence evidence)
{
    std::lock_guard lock(mutex_);
    record_.LifecycleEvidence.push_back(std::move(evidence));
}

std::vector<lifecycleStageEvidence> codeAgentRun::snapshotLifecycleEvidence() const
{
    std::lock_guard lock(mutex_);
    return record_.LifecycleEvidence;
}

} // namespace zelvik::runs
