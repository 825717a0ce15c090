// The current generation of each conversation or run. A finished one stays for 60 seconds, so that a client can still
// attach to it.
#pragma once

#include "generation/active_generation.h"

#include <map>

namespace zelvik::generation {

// Thread-safe. Its lock is always taken before a generation's.
class genRegistry {
public:
    explicit genRegistry(Clock& clock = systemClock())
        : clock_(clock)
    {
    }

    // An unfinished generation with the same key is marked as discarded and cancelled. `cancel` may be empty. It may be
    // called with the registry locked and after the work has ended, so it must return at once, must not use the
    // registry, and must own what it uses.
    std::shared_ptr<activeGen> registerGeneration(std::string key, std::string model, std::function<void()> cancel);

    // Null if there is none. The result may have finished.
    std::shared_ptr<activeGen> get(std::string_view key);

    // Asks the producer to stop, without waiting for it. False if no generation with this key is running.
    bool cancel(std::string_view key);

    std::size_t running() const; // the number of unfinished generations

    void sweep(); // removes the expired generations

    // Sweeps every 60 seconds until the context ends.
    void runSweeper(Context const&);

private:
    Clock& clock_;
    mutable std::mutex mutex_; // guards generations_
    std::map<std::string, std::shared_ptr<activeGen>, std::less<>> generations_;
};

} // namespace zelvik::generation
