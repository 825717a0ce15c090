// The code-agent runs of this process, and those that earlier ones have left on disk.
#pragma once

#include "runs/run.h"

namespace zelvik::runs {

// Thread-safe. Its lock is taken before a run's fields are read, and never while waiting for a run.
class codeAgentRegistry {
public:
    // Replaces a run with the same id.
    void put(std::shared_ptr<codeAgentRun>);

    // As put(), but refuses a second running run in the same checkout of the user and returns false.
    bool putUnlessCheckoutBusy(std::shared_ptr<codeAgentRun>);

    void remove(std::string_view id);
    std::shared_ptr<codeAgentRun> get(std::string_view id) const; // null if there is none

    std::vector<std::shared_ptr<codeAgentRun>> all() const;
    std::vector<RunRecord> list() const; // newest first

private:
    mutable std::mutex mutex_; // guards runs_
    std::map<std::string, std::shared_ptr<codeAgentRun>, std::less<>> runs_;
};

} // namespace zelvik::runs
