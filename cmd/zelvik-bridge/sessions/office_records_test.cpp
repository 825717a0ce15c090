/*
 * Stores records through the sessions object and reads them back over the artifact route. The
 * tests cover who may read a record, which session it is kept with, a record that is sent twice,
 * and a folder that can't be made.
 */
#include "sessions/test_sessions.h"

namespace zelvik::sessions {
namespace {

using ::testing::Contains;

class OfficeRecords : public testing::TestSessions {
protected:
    std::string read(std::string const& sessionId, std::string const& fileId)
    {
        auto const reply = call("GET", fmt::format("session/{}/artifact/{}", sessionId, fileId));
        // Any other status gives an empty text, so a refusal reads "404 " with a space at the end.
        return fmt::format("{} {}", reply.status(), reply.status() == 200 ? text::trim(reply.body) : "");
    }

    airuntimeprotocol::AttachmentRef const file { .ID = "0000000a-0000-4000-8000-000000000000",
        .Kind = "artifact",
        .Name = "Plan.docx",
        .ContentType = "application/msword" };
    std::string const record = R"({"Name":"Plan.docx","Spec":{"sections":[{"heading":"A"}]}})";
};

TEST_F(OfficeRecords, AreKeptForTheNewestSessionOfTheConversationAndTheUserWhoOwnsIt)
{
    auto const older = session;
    // Makes a second session in the same conversation, so that there is a newest one to choose.
    auto request = admissionRequest();
    request.ClientRequestID = "newer";
    request.LogicalConversationID = older.LogicalConversationID;
    session = admit(request);
    ASSERT_NE(session.ID, older.ID);
    EXPECT_FALSE(sessions.keepOfficeRecord("conversation:other", file, record));
    EXPECT_TRUE(sessions.keepOfficeRecord(session.LogicalConversationID, file, record));
    EXPECT_TRUE(sessions.keepOfficeRecord(session.LogicalConversationID, file, record)) << "it may be sent again";

    auto const events = ledger->ListEvents(scope, session.ID, 0, 0).value();
    // The record was kept twice, but both events had the same id.
    ASSERT_EQ(events.size(), 1u);
    EXPECT_EQ(events[0].Kind, "artifact.created");
    EXPECT_EQ(events[0].Data.Artifact->Name, "Plan.docx");
    EXPECT_EQ(read(session.ID, file.ID), "200 " + record);
    EXPECT_EQ(read(older.ID, file.ID), "404 ");
    // This is not a UUID. The next id is one, but no file has it.
    EXPECT_EQ(read(session.ID, "config"), "404 ");
    EXPECT_EQ(read(session.ID, "0000000b-0000-4000-8000-000000000000"), "404 ");

    ASSERT_TRUE(config.change([](Config& values) { values.user_id = 2; }));
    EXPECT_EQ(read(session.ID, file.ID), "404 ") << "another user of the organisation";
    EXPECT_FALSE(sessions.keepOfficeRecord(session.LogicalConversationID, file, record));
}

TEST_F(OfficeRecords, WithoutSpaceThereIsNoFileAndNoEvent)
{
    ASSERT_TRUE(createFile(home / "artifacts", "", Access::Private)); // in the way of the folder
    // The folder can't be made, so the call returns before it writes the file or adds the event.
    EXPECT_FALSE(sessions.keepOfficeRecord(session.LogicalConversationID, file, record));
    EXPECT_TRUE(ledger->ListEvents(scope, session.ID, 0, 0).value().empty());
    EXPECT_THAT(diagnostics.take(), Contains(::testing::HasSubstr("runtime_office_record result=failed")));
}

} // namespace
} // namespace zelvik::sessions
