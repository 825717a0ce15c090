/*
 * Keeps a map from id to adapter and asks the adapters for their descriptors on demand. A method
 * copies the shared pointers that it needs while it holds the mutex and calls the adapters after
 * releasing it, so a slow adapter can't hold up a registration. Snapshot() starts one task for
 * each adapter and gathers the answers through a queue. Instances() is built on it, while
 * Resolve() asks a single adapter.
 */
#include "runtime/adapter_registry.h"

#include "base/text.h"

#include <algorithm>

namespace zelvik::runtime {

using namespace airuntimeprotocol;

namespace {

// Taken off the caller's deadline for the tasks: with 1 s left, the adapters get 800 ms and their
// error answers have 200 ms to arrive.
constexpr auto timeToReport = std::chrono::milliseconds(200);

aiRuntimeInstanceSnapshot unreachable(std::string id, Error error)
{
    AdapterHealth health { .State = "unavailable",
        .Message = "Provider could not be described: " + error.text(),
        .Late = error.is(errAIRuntimeDescribeBudget),
        .CheckedAt = systemClock().now() };
    return { std::move(id), std::move(health), std::nullopt, std::move(error) };
}

Error overBudget()
{
    return fail(errAIRuntimeDescribeBudget).error();
}

aiRuntimeInstanceSnapshot describe(Context const& context, std::string const& id, Adapter& adapter)
{
    auto const instance = adapter.Describe(context);
    auto const valid = instance ? instance->Validate() : fail(instance.error());
    // Once the context has ended, the adapter's own error is replaced, so that the entry counts as
    // late.
    if (!valid)
        return unreachable(id, context.ended() ? overBudget() : valid.error());
    return { instance->ID, instance->Health, *instance, std::nullopt };
}

} // namespace

Result<> localAIRuntimeRegistry::Register(Context const& context, std::shared_ptr<Adapter> adapter)
{
    if (!adapter)
        return fail("AI runtime adapter is required");
    auto const instance = TRY(within("describe AI runtime adapter", adapter->Describe(context)));
    TRY(within("invalid AI runtime adapter descriptor", instance.Validate()));
    Register(instance.ID, std::move(adapter));
    return {};
}

void localAIRuntimeRegistry::Register(std::string id, std::shared_ptr<Adapter> adapter)
{
    std::lock_guard lock(mutex_);
    adapters_[std::move(id)].swap(adapter); // the replaced adapter is released after the lock
}

std::vector<aiRuntimeInstanceSnapshot> localAIRuntimeRegistry::Snapshot(Context const& context)
{
    std::shared_lock lock(mutex_);
    auto const adapters = adapters_;
    lock.unlock();

    // An adapter that is out of time describes itself as unavailable, which says more than no answer.
    auto const deadline = context.deadline();
    auto const describing = deadline ? context.withDeadline(*deadline - timeToReport) : context;

    // The tasks may outlive this call, so they share ownership of their adapter and of the queue.
    using indexedSnapshot = std::pair<std::size_t, aiRuntimeInstanceSnapshot>;
    // There is room for one answer from each task, so a push doesn't depend on this call still
    // reading.
    auto const answers = std::make_shared<Queue<indexedSnapshot>>(adapters.size());
    std::vector<aiRuntimeInstanceSnapshot> snapshot;
    for (auto const& [id, adapter] : adapters) {
        // The index is taken before the push_back below, so it is the position of this adapter's
        // placeholder.
        describing_.start("describing " + id, [=, index = snapshot.size(), id = id, adapter = adapter](Context const&) {
            answers->tryPush({ index, describe(describing, id, *adapter) });
        });
        // Stays in the result if no answer comes in time.
        snapshot.push_back(unreachable(id, overBudget()));
    }

    for (std::size_t waiting = adapters.size(); waiting > 0; --waiting) {
        auto answer = answers->pop(context);
        if (!answer)
            break;
        snapshot[answer->first] = std::move(answer->second);
    }
    // The map's order is not enough, because a descriptor may by now have another id than the key.
    std::ranges::sort(snapshot, {}, &aiRuntimeInstanceSnapshot::ID);
    return snapshot;
}

Result<std::vector<ProviderInstance>> localAIRuntimeRegistry::Instances(Context const& context)
{
    std::vector<ProviderInstance> instances;
    for (auto& entry : Snapshot(context)) {
        if (entry.Err)
            return fail(*entry.Err);
        // An entry without an error has a descriptor: describe() sets the one, unreachable() the
        // other.
        instances.push_back(*std::move(entry.Instance));
    }
    return instances;
}

Result<ResolvedAdapter> localAIRuntimeRegistry::Resolve(Context const& context, std::string_view id) const
{
    id = text::trim(id);
    std::shared_lock lock(mutex_);
    auto const entry = adapters_.find(id);
    if (entry == adapters_.end())
        return fail(errLocalRuntimeNotFound);
    auto adapter = entry->second;
    lock.unlock();

    auto instance = TRY(adapter->Describe(context));
    // The id is compared again because the descriptor may have changed since the registration.
    if (!instance.Validate() || instance.ID != id)
        return fail("AI runtime provider descriptor is invalid");
    return ResolvedAdapter { std::move(adapter), std::move(instance) };
}

Result<> localAIRuntimeRegistry::Close()
{
    std::unique_lock lock(mutex_);
    auto const adapters = std::exchange(adapters_, {});
    lock.unlock();

    Result<> first;
    for (auto const& [id, adapter] : adapters) {
        // Later errors are dropped, but the remaining adapters are still closed.
        if (auto closed = adapter->Close(); !closed && first)
            first = std::move(closed);
    }
    return first;
}

} // namespace zelvik::runtime
