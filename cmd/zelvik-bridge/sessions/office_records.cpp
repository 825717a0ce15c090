/*
 * Keeps each record as a JSON file in a folder named after its ledger session, and reads it back
 * for the session's owner. The file is written before the event is added, so the event doesn't
 * announce a record that could not be stored.
 */
#include "sessions/office_records.h"

#include "base/text.h"

namespace zelvik::sessions {

using namespace airuntimeprotocol;

namespace {

Path folderOf(Caller const& caller, runtime::StoredSession const& session)
{
    return Path(caller.config.local_data_dir) / "artifacts" / session.admission.ID;
}

} // namespace

Result<> keepOfficeRecord(ConfigStore const& config, runtime::Runtime& runtime, std::string_view conversationId,
    AttachmentRef const& file, std::string_view record)
{
    auto const caller = TRY(signedInCaller(config));
    auto const session = TRY(runtime.ledger.LoadNewestSession(caller.scope, conversationId));
    auto const folder = folderOf(caller, session);
    TRY(makeFolder(folder, Access::Private));
    TRY(replaceFile(folder / (file.ID + ".json"), record, Access::Private));
    // The event's id comes from the file's, so a record that is sent again replaces the file and
    // adds no second event.
    TRY(runtime.ledger.AppendInternalEvent({ .sessionId = session.admission.ID, .segmentId = session.segment.ID },
        { .EventID = "artifact:" + file.ID, .Kind = EventKind::artifactCreated, .Data = { .Artifact = file } }));
    return {};
}

Result<std::string> readOfficeRecord(
    Caller const& caller, runtime::Runtime const& runtime, std::string_view sessionId, std::string_view fileId)
{
    auto const session = TRY(failsAs(errUnknownResource, runtime.ledger.LoadSession(caller.scope, sessionId)));
    // The id becomes part of a path, so anything but a UUID is refused before that.
    if (!text::isUUID(fileId))
        return fail(errUnknownResource);
    return failsAs(errUnknownResource, readFile(folderOf(caller, session) / fmt::format("{}.json", fileId)));
}

} // namespace zelvik::sessions
