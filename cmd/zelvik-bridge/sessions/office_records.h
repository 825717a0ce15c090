// The records of Word, Excel and PowerPoint files that an assistant has prepared in a conversation. The page makes the
// files of them, also after a restart, so they are kept in the data folder. The ledger's events are too small for them.
#pragma once

#include "sessions/caller.h"

namespace zelvik::sessions {

// Keeps the record with the signed-in user's newest session of this conversation, and adds the event that tells the
// page of it. The file's id is a UUID.
Result<> keepOfficeRecord(ConfigStore const&, runtime::Runtime&, std::string_view conversationId,
    airuntimeprotocol::AttachmentRef const& file, std::string_view record);

// Fails with errUnknownResource if the session or the file is not the caller's.
Result<std::string> readOfficeRecord(
    Caller const&, runtime::Runtime const&, std::string_view sessionId, std::string_view fileId);

} // namespace zelvik::sessions
