#include "generation/registry.h"

#include <algorithm>

namespace zelvik::generation {

using namespace std::chrono_literals;

std::shared_ptr<activeGen> genRegistry::registerGeneration(
    std::string key, std::string model, std::function<void()> cancel)
{
    auto const generation = std::make_shared<activeGen>(std::move(model), std::move(cancel), clock_);
    std::lock_guard lock(mutex_);
    auto& current = generations_[std::move(key)];
    if (current && !current->isDone()) {
        current->markDiscarded();
        current->cancel();
    }
    current = generation;
    return generation;
}

std::shared_ptr<activeGen> genRegistry::get(std::string_view key)
{
    std::lock_guard lock(mutex_);
    auto const found = generations_.find(key);
    if (found == generations_.end())
        return nullptr;
    if (!found->second->expired())
        return found->second;
    generations_.erase(found);
    return nullptr;
}

bool genRegistry::cancel(std::string_view key)
{
    auto const generation = get(key);
    if (!generation || generation->isDone())
        return false;
    generation->cancel();
    return true;
}

std::size_t genRegistry::running() const
{
    std::lock_guard lock(mutex_);
    return std::size_t(std::ranges::count_if(generations_, [](auto const& entry) { return !entry.second->isDone(); }));
}

void genRegistry::sweep()
{
    std::lock_guard lock(mutex_);
    std::erase_if(generations_, [](auto const& entry) { return entry.second->expired(); });
}

void genRegistry::runSweeper(Context const& context)
{
    while (clock_.sleep(context, 60s))
        sweep();
}

} // namespace zelvik::generation
