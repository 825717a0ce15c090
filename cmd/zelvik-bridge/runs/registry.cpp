#include "runs/registry.h"

#include <algorithm>

namespace zelvik::runs {

void codeAgentRegistry::put(std::shared_ptr<codeAgentRun> run)
{
    std::lock_guard lock(mutex_);
    runs_.insert_or_assign(run->id(), std::move(run));
}

bool codeAgentRegistry::putUnlessCheckoutBusy(std::shared_ptr<codeAgentRun> run)
{
    std::lock_guard lock(mutex_);
    auto const blocks = [&](auto const& entry) {
        auto const other = entry.second->record();
        return other.running() && other.Location == RunLocation::checkout
            && entry.second->workspaceKey_ == run->workspaceKey_;
    };
    if (run->record().Location == RunLocation::checkout && std::ranges::any_of(runs_, blocks))
        return false;
    runs_.insert_or_assign(run->id(), std::move(run));
    return true;
}

void codeAgentRegistry::remove(std::string_view id)
{
    std::lock_guard lock(mutex_);
    if (auto const found = runs_.find(id); found != runs_.end())
        runs_.erase(found);
}

std::shared_ptr<codeAgentRun> codeAgentRegistry::get(std::string_view id) const
{
    std::lock_guard lock(mutex_);
    auto const found = runs_.find(id);
    return found == runs_.end() ? nullptr : found->second;
}

std::vector<std::shared_ptr<codeAgentRun>> codeAgentRegistry::all() const
{
    std::lock_guard lock(mutex_);
    std::vector<std::shared_ptr<codeAgentRun>> runs;
    for (auto const& [id, run] : runs_)
        runs.push_back(run);
    return runs;
}

std::vector<RunRecord> codeAgentRegistry::list() const
{
    std::vector<RunRecord> records;
    for (auto const& run : all())
        records.push_back(run->record());
    std::ranges::stable_sort(records, std::greater(), &RunRecord::StartedAt);
    return records;
}

} // namespace zelvik::runs
