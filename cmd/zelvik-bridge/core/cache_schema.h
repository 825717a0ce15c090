// The schema of cache.db, the bridge's only database: the offline copy of the cloud wiki and its settings, queued
// messages, and the AI runtime's ledger. The queries are in the features that use the tables.
#pragma once

#include "base/sqlite.h"
#include "platform/files.h"

#include <memory>

namespace zelvik {

using DB = sqlite::Pool; // one for the whole process

// Opens the cache, creating or migrating the file as needed. Several bridge processes may do this concurrently.
Result<std::unique_ptr<DB>> OpenDB(Path const& path);

// Creates the indexes of the document lists, if they are missing. That reads every document and can take many seconds
// in a large cache of an earlier release, so it isn't a part of OpenDB(). The lists work without them, only slower.
Result<> indexDocumentLists(Context const&, DB&);

} // namespace zelvik
