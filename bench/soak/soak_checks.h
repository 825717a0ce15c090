// What must hold whenever the daemon has been killed.
#pragma once

#include "soak/soak_home.h"
#include "soak/soak_record.h"
#include "soak/soak_requests.h"

namespace zelvik::bench {

// Every event is in the ledger as the clients have seen it.
Result<> checkEvents(SoakDaemon::Life const&, std::map<std::string, ToldEvents> const&);

// Every commit exists and is still where its branch ends, and the runs that were kept are listed as done.
Result<> checkCommits(SoakDaemon::Life const&, SoakHome const&, std::vector<ToldCommit> const&);

// Every turn comes to its end. A start continues at most 25 of those that were cut off, and leaves the others to the
// next start, so this restarts the daemon until none is left. Returns the number of all turns.
Result<int> checkTurnsEnd(SoakHome const&, SoakDaemon&);

// Return how many files they have checked.
Result<int> checkDatabases(SoakHome const&);
Result<int> checkJsonFiles(SoakHome const&);

// The running processes that this one or one of its descendants has started. Call adoptOrphans() first, or those whose
// parent has exited are missed.
void adoptOrphans();
std::vector<ProcessInfo> descendants();

} // namespace zelvik::bench
