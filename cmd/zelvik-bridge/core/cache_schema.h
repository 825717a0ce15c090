// cache.db, the bridge's one database: the offline copy of the cloud wiki and its settings, answers that wait to be
// sent, and the AI runtime's ledger. This is where its tables are; each row is the business of who writes it.
#pragma once

#include "base/sqlite.h"
#include "platform/files.h"

#include <memory>

namespace zelvik {

using DB = sqlite::Pool; // one for the whole process

// Opens the cache, creating or completing the file when something is missing. Every bridge process does this with the
// same file, also at the same moment.
Result<std::unique_ptr<DB>> OpenDB(Path const& path);

} // namespace zelvik
