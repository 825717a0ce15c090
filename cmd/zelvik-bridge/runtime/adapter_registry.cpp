#include "runtime/adapter_registry.h"

#include "base/queue.h"

#include <algorithm>

namespace zelvik::runtime {

namespace {

aiRuntimeInstanceSnapshot unreachable(std::string id, Error error)
{
    auto message = "Provider could not be described: " + error.text();
    return { std::move(id), { .State = "unavailable", .Message = std::move(message) }, std::nullopt, std::move(error) };
}

Error overBudget()
{
    return Error("provider did not answer inside the health budget", Cause::DeadlineExceeded);
}

aiRuntimeInstanceSnapshot describe(Context const& context, std::string const& id, Adapter& adapter)
{
    auto instance = adapter.Describe(context);
    if (!instance)
        return unreachable(id, context.ended() ? overBudget() : instance.error());
    auto health = instance->Health;
    auto described = instance->ID;
    return { std::move(described), std::move(health), *std::move(instance), std::nullopt };
}

} // namespace

Result<> localAIRuntimeRegistry::Register(Context const& context, std::shared_ptr<Adapter> adapter)
{
    if (!adapter)
        return fail("AI runtime adapter is required");
    auto const instance = TRY(within("describe AI runtime adapter", adapter->Describe(context)));
    std::lock_guard lock(mutex_);
    adapters_.insert_or_assign(instance.ID, std::move(adapter));
    return {};
}

std::vector<aiRuntimeInstanceSnapshot> localAIRuntimeRegistry::Snapshot(Context const& context)
{
    std::shared_lock lock(mutex_);
    auto const adapters = adapters_;
    lock.unlock();

    using Answer = std::pair<std::size_t, aiRuntimeInstanceSnapshot>;
    auto const answers = std::make_shared<Queue<Answer>>(adapters.size()); // room for all: a late answer never waits
    std::vector<aiRuntimeInstanceSnapshot> snapshot;
    for (auto const& [id, adapter] : adapters) {
        describing_.start("describing " + id, [=, index = snapshot.size(), id = id, adapter = adapter](Context const&) {
            answers->tryPush({ index, describe(context, id, *adapter) });
        });
        snapshot.push_back(unreachable(id, overBudget()));
    }

    for (std::size_t waiting = adapters.size(); waiting > 0; --waiting) {
        auto answer = answers->pop(context);
        if (!answer)
            break;
        snapshot[answer->first] = std::move(answer->second);
    }
    std::ranges::sort(snapshot, {}, &aiRuntimeInstanceSnapshot::ID);
    return snapshot;
}

Result<> localAIRuntimeRegistry::Close()
{
    std::unique_lock lock(mutex_);
    auto const adapters = std::exchange(adapters_, {});
    lock.unlock();

    Result<> first;
    for (auto const& [id, adapter] : adapters) {
        if (auto closed = adapter->Close(); !closed && first)
            first = std::move(closed);
    }
    return first;
}

} // namespace zelvik::runtime
