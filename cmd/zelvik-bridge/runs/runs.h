// Code-agent runs: their records, their folders and what becomes of them. The tasks that carry them out are in higher
// layers, and known here only by their cancel action.
#pragma once

#include "runs/repository_routes.h"
#include "runs/worktrees.h"

namespace zelvik::runs {

inline constexpr ErrorKind errRunIsRunning { "stop the run before discarding it" };

class Runs {
public:
    // `denyHeldRequests` denies the permission requests of a run that waits for the user. It must return at once.
    Runs(ConfigStore const& config, Log& diagnostics,
        std::function<void(std::string const& runID)> denyHeldRequests = nullptr, Clock& clock = systemClock());

    void registerRoutes(api::RouteTable&);

    // The first call reads the runs of earlier processes. Those that were interrupted count as running until
    // recoverRuns() has saved their work.
    codeAgentRegistry& codeAgents();

    // The next two are for background tasks of the one process that owns the data folder: another one may be carrying
    // out the runs that it doesn't know.

    // Commits what interrupted runs have changed. Completes their worktrees, and deletes the runs where that fails.
    void recoverRuns(Context const&);

    // Deletes the runs that have expired, at once and then daily, until the context ends. Keeps those whose folder
    // holds changes that are not committed. A day after a run, deletes its packages if they take space. Only a request
    // for the very run can have to wait for it, at most until these packages are deleted.
    void deleteExpiredRuns(Context const&);

    // Saves the records that could not be saved, once that is possible again. Returns when the context ends, after a
    // last attempt.
    void saveRecordsLater(Context const&);

    // Whether the run has expired and nothing speaks for keeping it. Such a run is not listed any more.
    bool isAboutToBeDeleted(RunRecord const&) const;

    // Asks the run's task to stop, without waiting for it. False if the run is not running.
    bool stopCodeAgentRun(codeAgentRun&);

    // Removes the worktree of a finished run and forgets the run. Fails with errRunIsRunning, or if the folder can't be
    // removed; the run then stays.
    Result<> discardCodeAgentWorktree(codeAgentRun&);

    git::Repositories repositories;
    RunStore store;
    Worktrees worktrees;

private:
    void recover(Context const&, codeAgentRun&);
    void removeIfExpired(Context const&, codeAgentRun&);
    void handleCodeAgentStop(http::Request&, http::Reply&);
    void handleCodeAgentDiscard(http::Request&, http::Reply&);
    void handleCodeAgentPromote(http::Request&, http::Reply&);
    std::shared_ptr<codeAgentRun> findRun(http::Request&, http::Reply&);

    Log& diagnostics_;
    Clock& clock_;
    std::function<void(std::string const&)> const denyHeldRequests_;
    RepositoryRoutes repositoryRoutes_;
    std::once_flag restored_;
    codeAgentRegistry registry_;
};

// The run's base branch. If the request named none, the checkout's current branch becomes it.
Result<std::string> resolveCodeAgentBaseBranch(Context const&, codeAgentRun&);

} // namespace zelvik::runs
