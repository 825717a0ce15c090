#include "wiki/write_tools.h"

#include "base/text.h"
#include "testing/test_clock.h"
#include "wiki/test_signed_in.h"

#include <thread>

namespace zelvik::wiki {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::SizeIs;
using ::testing::StartsWith;

constexpr auto document = R"({"type":"doc","content":[{"type":"paragraph","content":[{"type":"text","text":"One"}]}]})";

class WriteToolsTest : public testing::SignedInWiki {
protected:
    WriteToolsTest()
        : SignedInWiki({ .documents = { { .ID = 7,
                             .Title = "Tea",
                             .Body = "Boil water.",
                             .Summary = "Hot",
                             .IsPublished = true,
                             .IsArchived = false,
                             .UpdatedAt = "2026-01-01T00:00:00Z" } } })
    {
        configure([](Config& settings) { settings.write_enabled = true; });
    }

    // Returns the result or the error text.
    std::string call(std::string const& name, json::Object const& arguments)
    {
        auto const result = tools.call(context, name, arguments).value();
        return result ? json::encode(*result) : result.error().text();
    }
    std::string create(json::Object const& arguments) { return call("zelvik_create_doc", arguments); }
    std::string append(json::Object const& arguments) { return call("zelvik_append_to_doc", arguments); }

    // The body of the last request to this path.
    std::string posted(std::string_view path) const { return cloud.requests(path).back().body; }

    // A copy in the cache that is older than the cloud's.
    void storeOldCopy(std::string_view body = "Old.")
    {
        run("INSERT INTO docs (id, tenant_id, title, body, body_text, summary, slug, doc_space_id, visibility, "
            "is_published, is_archived, created_at, created_by_id, updated_at, cached_at) "
            "VALUES (7, 1, 'Old tea', ?, '', 'Cold', 'tea', 4, 'team', 1, 1, 'then', 2, '2025', '2025')",
            body);
    }

    testing::TestClock clock;
    WriteTools tools { config, *cache, clock };
};

TEST_F(WriteToolsTest, ExistOnlyWhileWritingIsEnabled)
{
    EXPECT_THAT(tools.definitions(context), SizeIs(2));
    configure([](Config& settings) { settings.write_enabled = false; });
    EXPECT_THAT(tools.definitions(context), IsEmpty());
    constexpr auto disabled = "write tools disabled - flip write_enabled in the bridge config to allow";
    EXPECT_EQ(create({ { "title", "Cake" } }), disabled);
    EXPECT_EQ(append({}), disabled);
    EXPECT_FALSE(tools.call(context, "zelvik_search", {}));
    EXPECT_THAT(cloud.requests(), IsEmpty());
}

TEST_F(WriteToolsTest, ANewDocumentIsSearchableImmediately)
{
    EXPECT_EQ(create({ { "title", " Cake \"1\"" }, { "body", "**Flour**" }, { "space_id", "4" } }),
        R"({"_meta":{"id":8,"title":" Cake \"1\""},"content":[{"text":"Created document 8: \" Cake \\\"1\\\"\"",)"
        R"("type":"text"}]})");
    EXPECT_EQ(posted("/document/"),
        R"({"Title":" Cake \"1\"","Body":"**Flour**","IsPublished":false,"IsArchived":false,"DocumentSpaceID":4})");
    EXPECT_THAT(ids(wiki.searchFTS(context, { .tenant = 1, .space = 4 }, "flour", 5)), ElementsAre(8));
    EXPECT_THAT(column("SELECT json_array(tenant_id, created_at, created_by_id, cached_at) FROM docs"),
        ElementsAre(R"([1,null,null,"2026-03-14T09:00:00Z"])"));

    create({ { "title", "Pie" }, { "body", 5 }, { "space_id", -1 } });
    EXPECT_EQ(posted("/document/"), R"({"Title":"Pie","Body":"","IsPublished":false,"IsArchived":false})");
}

TEST_F(WriteToolsTest, CreateReportsErrors)
{
    EXPECT_EQ(create({ { "title", " \n" } }), "title is required");
    EXPECT_EQ(create({ { "title", 5 } }), "title is required");
    EXPECT_THAT(cloud.requests(), IsEmpty());
    cloud.script("/document/", { .status = 400, .body = R"({"error": "no"})" });
    EXPECT_EQ(create({ { "title", "Pie" } }), R"(create doc: HTTP 400: {"error": "no"})");
    for (auto const* response : { "", "[]", "{}" }) {
        cloud.script("/document/", { .body = response });
        EXPECT_THAT(create({ { "title", "Pie" } }), StartsWith("parse create response: ")) << response;
    }
    configure([](Config& settings) { settings.access_token = ""; });
    EXPECT_EQ(create({ { "title", "Pie" } }),
        "create doc: no access token - sign in via the desktop app or write the token to the config file");
    EXPECT_THAT(column("SELECT id FROM docs"), IsEmpty());
}

TEST_F(WriteToolsTest, AppendsToTheCloudsCurrentBody)
{
    storeOldCopy();
    EXPECT_EQ(append({ { "id", 7 }, { "content", "Añadir té" } }),
        R"({"_meta":{"appended_chars":11,"id":7},"content":[{"text":"Appended 11 chars to document 7",)"
        R"("type":"text"}]})");
    EXPECT_EQ(posted("/document/7"),
        R"({"Title":"Tea","Body":"Boil water.\nAñadir té","IsPublished":true,"IsArchived":false})");
    EXPECT_THAT(column("SELECT json_array(title, body, body_text, summary, created_at, created_by_id) FROM docs"),
        ElementsAre(R"(["Tea","Boil water.\nAñadir té","Boil water.\nAñadir té","Hot","then",2])"));
}

TEST_F(WriteToolsTest, AppendingAtTheSameTimeLosesNothing)
{
    {
        std::vector<std::jthread> assistants;
        for (int i = 0; i < 8; ++i)
            assistants.emplace_back([&] { append({ { "id", 7 }, { "content", "more" } }); });
    }
    cloud.service.change([](testing::Workspace const& workspace) {
        EXPECT_THAT(text::split(workspace.documents[0].Body, '\n'), SizeIs(9));
    });
}

TEST_F(WriteToolsTest, AppendingPreservesRichText)
{
    cloud.service.change([](testing::Workspace& workspace) { workspace.documents[0].Body = document; });
    append({ { "id", 7 }, { "content", "# Two" } });
    EXPECT_THAT(column("SELECT body_text FROM docs"), ElementsAre("One Two"));
    EXPECT_THAT(column("SELECT json_extract(body, '$.content[1].type') FROM docs"), ElementsAre("heading"));
}

TEST_F(WriteToolsTest, UsesTheCachedCopyIfTheCloudCannotReturnTheDocument)
{
    storeOldCopy();
    for (testing::Cloud::Script const& script : {
             testing::Cloud::Script { .status = 404, .times = 1 },
             testing::Cloud::Script { .status = 405, .times = 1 },
             testing::Cloud::Script { .body = R"({"ID": 8, "Title": "Cake", "Body": "Flour"})", .times = 1 },
         }) {
        cloud.script("/document/7", script);
        append({ { "id", 7 }, { "content", "New." } });
        EXPECT_EQ(
            posted("/document/7"), R"({"Title":"Old tea","Body":"Old.\nNew.","IsPublished":true,"IsArchived":true})");
        run("DELETE FROM docs");
        storeOldCopy();
    }
}

TEST_F(WriteToolsTest, ADocumentOfAnotherCloudIsNeverSentToThisOne)
{
    storeOldCopy("Plans of the other team");
    cloud.script("/document/7", { .status = 404, .body = "none" });
    // Before the first sync with this one, and after it
    for (auto const& mark : { std::string(R"({"api_base":"https://other.example","tenant_id":1})"),
             fmt::format(R"({{"stored_from":"{}","stored_since":"2026"}})", cloud.base()) }) {
        run("INSERT OR REPLACE INTO sync_state VALUES ('docs', '', ?)", mark);
        EXPECT_EQ(append({ { "id", 7 }, { "content", "New." } }), "fetch doc 7: HTTP 404: none");
    }
    EXPECT_THAT(cloud.requests("/document/7"), SizeIs(2)) << "only the reads";
}

TEST_F(WriteToolsTest, AFailedReadNeverPostsTheCachedBodyOverNewerEdits)
{
    storeOldCopy();
    for (int const status : { 401, 403, 429, 500, 502, 503 }) {
        cloud.script("/document/7", { .status = status, .body = "no", .times = 1 });
        EXPECT_EQ(append({ { "id", 7 }, { "content", "New." } }), fmt::format("fetch doc 7: HTTP {}: no", status));
    }
    for (auto const* const answer : { "<html>Please wait", R"({"error":"blocked"})" }) { // of a proxy
        cloud.script("/document/7", { .body = answer, .times = 1 });
        EXPECT_THAT(append({ { "id", 7 }, { "content", "New." } }), StartsWith("parse doc 7: "));
    }
    EXPECT_THAT(cloud.requests("/document/7"), SizeIs(8)) << "only the reads";
    EXPECT_THAT(column("SELECT body FROM docs"), ElementsAre("Old."));
}

TEST_F(WriteToolsTest, AnAppendThatAProxyAnswersIsNotReportedAsSaved)
{
    storeOldCopy();
    cloud.script("/document/7", { .body = "<html>Please wait", .method = "POST" });
    EXPECT_EQ(append({ { "id", 7 }, { "content", "New." } }),
        "something else than the wiki has answered, so the text may not be saved. Look at the document, then try "
        "again");
    EXPECT_THAT(column("SELECT body FROM docs"), ElementsAre("Old."));
}

TEST_F(WriteToolsTest, AnUnusableResponseUpdatesOnlyTheCachedBody)
{
    for (auto const* response :
        { " ", "{}", "null", R"({"ID": 8, "Title": "Cake"})", R"({"title": "Accepted", "body": ""})" }) {
        storeOldCopy("Old.\n");
        cloud.script("/document/7", { .body = response, .method = "POST" });
        EXPECT_THAT(
            append({ { "id", 7 }, { "content", "New." } }), StartsWith(R"({"_meta":{"appended_chars":4,"id":7})"));
        EXPECT_THAT(column("SELECT json_array(id, tenant_id, title, body, body_text, summary, slug, doc_space_id, "
                           "visibility, is_published, is_archived, created_at, created_by_id, updated_at, cached_at) "
                           "FROM docs"),
            ElementsAre(
                R"([7,1,"Tea","Boil water.\nNew.","Boil water.\nNew.","Hot","",null,"workspace",1,0,"then",2,"2026-01-01T00:00:00Z",)"
                R"("2026-03-14T09:00:00Z"])"))
            << response;
        run("DELETE FROM docs");
    }
}

TEST_F(WriteToolsTest, AppendReportsErrors)
{
    EXPECT_EQ(append({ { "content", "x" } }), "id is required");
    EXPECT_EQ(append({ { "id", 7 }, { "content", " \n" } }), "content is required");
    EXPECT_EQ(append({ { "id", 9 }, { "content", "x" } }), "fetch doc 9: HTTP 404: {\"error\":\"not found\"}\n");
    cloud.script("/document/9", { .body = "<html>", .times = 1 });
    EXPECT_THAT(append({ { "id", 9 }, { "content", "x" } }), StartsWith("parse doc 9: "));
    cloud.script("/document/9", { .body = R"({"ID": 7})", .times = 1 });
    EXPECT_EQ(append({ { "id", 9 }, { "content", "x" } }), "fetch doc 9: the cloud sent another document");
    cloud.script("/document/9", { .body = R"({"ID": 9, "Title": "T"})", .times = 1 });
    EXPECT_EQ(append({ { "id", 9 }, { "content", "x" } }), "fetch doc 9: the cloud sent only a part of the document");
    storeOldCopy();
    cloud.script("/document/7", { .status = 405, .body = "no" }); // the read falls back to the cache
    EXPECT_EQ(append({ { "id", 7 }, { "content", "x" } }), "append to doc 7: HTTP 405: no");
    EXPECT_THAT(column("SELECT body FROM docs"), ElementsAre("Old."));
}

} // namespace
} // namespace zelvik::wiki
