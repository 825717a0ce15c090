#include "wiki/wiki_tools.h"

#include "base/log.h"
#include "base/text.h"
#include "mcp/server.h"
#include "testing/test_clock.h"
#include "webtools/web_tools.h"
#include "wiki/edit_tools.h"
#include "wiki/sync_mark.h"
#include "wiki/test_wiki.h"

#include <gmock/gmock.h>
#include <ranges>

namespace zelvik::wiki {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::StartsWith;

struct NoPrompts : mcp::PromptSource {
    std::string alwaysOnInstructions(Context const&) override { return {}; }
    std::vector<mcp::Prompt> prompts() override { return {}; }
    std::optional<mcp::Prompt> prompt(Context const&, std::string_view) override { return {}; }
};

class WikiToolsTest : public testing::TestWiki {
protected:
    WikiToolsTest()
    {
        signIn("token");
        storeMark({ .windowStartedAt = "2026-03-13T09:00:00Z" });
    }

    void storeMark(SyncMark mark)
    {
        mark.tenant_id = 1;
        mark.user_id = 7;
        run("INSERT OR REPLACE INTO sync_state (resource, last_synced_at, last_cursor) VALUES ('docs', '', ?)",
            json::encode(mark));
    }

    void signIn(std::string const& token)
    {
        EXPECT_TRUE(config.change([&](Config& settings) { settings.access_token = token; }));
    }

    // The text of the result, or of the error.
    std::string text(std::string const& name, json::Object const& arguments = {})
    {
        auto const result = catalogue.invokeTool(context, name, arguments);
        if (!result)
            return "error: " + result.error().text();
        return std::string(result->find("content")->array()->at(0).textAt("text"));
    }

    std::string data(std::string const& name, json::Object const& arguments = {}, std::string_view member = "_meta")
    {
        return json::encode(*catalogue.invokeTool(context, name, arguments).value().find(member));
    }

    // What the assistant's model gets beside the text of the result. Some clients pass on nothing but
    // `structuredContent` if there is one.
    std::vector<std::string> hints(std::string const& name, json::Object const& arguments)
    {
        json::Object const call { { "name", name }, { "arguments", arguments } };
        auto const result
            = *server.dispatch(context, { .id = { "1" }, .method = "tools/call", .params = { json::encode(call) } })
                   ->result;
        std::vector<std::string> all;
        for (auto const& item : *result.find("content")->array() | std::views::drop(1))
            all.emplace_back(item.textAt("text"));
        if (auto const* const structured = result.find("structuredContent")) {
            EXPECT_EQ(structured->textAt("hint"), text::join(all, ""));
        }
        return all;
    }

    static std::vector<std::string> names(json::Array const& tools)
    {
        std::vector<std::string> all;
        for (auto const& tool : tools)
            all.emplace_back(tool.find("function")->textAt("name"));
        return all;
    }

    Tasks tasks { context, silentLog() };
    llmserver::LocalModels localModels { config, tasks, silentLog() };
    embeddings::EmbeddingModels noModels { config, localModels };
    embeddings::SemanticSearch noSemanticSearch { config, *cache, noModels };
    HybridSearch search { *cache, wiki, noSemanticSearch };
    testing::TestClock clock;
    WikiTools wikiTools { config, wiki, search, clock };
    EditTools editTools;
    webtools::WebTools webTools { config, [](Context const&, std::string const& query, std::size_t limit) {
                                     return Result<std::vector<SearchResult>>({ { query, "https://a.example", "" },
                                         { fmt::format("{}", limit), "https://b.example" } });
                                 } };
    mcp::ToolCatalogue catalogue { { .wiki = &wikiTools, .web = &webTools, .edit = &editTools } };
    NoPrompts prompts;
    mcp::MCPServer server { "1", catalogue, prompts, {} };
};

TEST_F(WikiToolsTest, SearchesAndListsRecentDocuments)
{
    add({
        { 42, "Compost <1>", "worms and compost", { .space = 3 } },
        { 43, "Tea", "green", { .updated = "2026-03-13T09:00:00Z", .summary = "A drink" } },
    });
    EXPECT_EQ(text("zelvik_search", { { "query", "compost" } }),
        "Search results:\n- [42] Compost <1>\n  updated_at: 2026-03-14T09:00:00Z; space_id: 3\n  worms and "
        "[compost]\n");
    EXPECT_EQ(data("zelvik_search", { { "query", "compost" } }),
        R"({"rows":[{"id":42,"title":"Compost \u003c1\u003e","snippet":"worms and [compost]","space_id":3,)"
        R"("updated_at":"2026-03-14T09:00:00Z"}]})");
    EXPECT_EQ(text("zelvik_list_recent", { { "limit", 1.5 } }),
        "Recent documents:\n- [42] Compost <1>\n  updated_at: 2026-03-14T09:00:00Z; space_id: 3\n  \n");
    EXPECT_THAT(text("zelvik_list_recent"), ::testing::EndsWith("; space_id: <nil>\n  A drink\n"));

    auto const noResults = "Search results:\n  (no results)";
    auto const note
        = "\n\nNote: this was scoped to one space and the local cache holds a recent snapshot, not necessarily every "
          "document. Retry the same query without space_id before telling the user there are none, and say \"none "
          "found in this space\" rather than \"none exist\".";
    EXPECT_EQ(text("zelvik_search", { { "query", "coffee" } }), noResults);
    EXPECT_EQ(text("zelvik_search", { { "query", "coffee" }, { "space_id", -5 } }), noResults);
    EXPECT_EQ(text("zelvik_search", { { "query", "coffee" }, { "space_id", 5 } }), noResults + std::string(note));
    EXPECT_EQ(
        text("zelvik_list_recent", { { "space_id", 5 } }), "Recent documents:\n  (no results)" + std::string(note));
    EXPECT_EQ(data("zelvik_search", { { "query", "coffee" } }), R"({"rows":[]})");
    EXPECT_THAT(data("zelvik_search", { { "query", "coffee" }, { "space_id", 5 } }, "structuredContent"),
        StartsWith(R"({"note":"Note: this was scoped to one space)"));
    EXPECT_EQ(text("zelvik_search", { { "query", 5 } }), "error: query is required");
    EXPECT_THAT(text("zelvik_search", { { "query", "\"" } }), StartsWith("error: search: "));
}

TEST_F(WikiToolsTest, SayWhyDocumentsMayBeMissingOnlyIfNothingWasFound)
{
    add({ { 42, "Compost", "worms" } });
    run("INSERT INTO spaces VALUES (5, 1, 'Kitchen', NULL, '')");
    struct {
        std::string name;
        json::Object found, missing;
    } const calls[] = {
        { "zelvik_search", { { "query", "worms" } }, { { "query", "coffee" } } },
        { "zelvik_list_recent", {}, { { "space_id", 9 } } },
        { "zelvik_list_documents", {}, { { "created_after", "2999-01-01" } } },
        { "zelvik_read_doc", { { "id", 42 } }, { { "id", 43 } } },
    };
    std::pair<std::function<void()>, std::string> const states[] = {
        { [&] { storeMark({ .total = 1, .windowStartedAt = "2026-03-13T09:00:00Z" }); }, "" },
        { [&] { storeMark({ .total = 50'000, .windowStartedAt = "2026-03-13T09:00:00Z" }); },
            "This computer holds 1 documents, and the team has 50000. Those" },
        { [&] { storeMark({ .windowStartedAt = "2026-03-11T09:00:00Z" }); }, // the sign-in has expired
            "The wiki on this computer was last synced completely on 2026-03-11, so" },
        { [&] { storeMark({}); }, "The wiki on this computer hasn't been synced yet, so documents may be missing" },
        { [&] { signIn(""); }, "The user is not signed in to Zelvik on this computer" },
    };
    for (auto const& [enter, hint] : states) {
        enter();
        for (auto const& [name, found, missing] : calls) {
            EXPECT_THAT(hints(name, found), IsEmpty()) << name;
            EXPECT_THAT(text::join(hints(name, missing), "|"), StartsWith(hint)) << name;
            EXPECT_EQ(hints(name, missing).size(), hint.empty() ? 0u : 1u) << name;
        }
        EXPECT_THAT(hints("zelvik_list_spaces", {}), IsEmpty());
    }
    run("DELETE FROM spaces");
    EXPECT_THAT(hints("zelvik_list_spaces", {}), ::testing::SizeIs(1));
}

TEST_F(WikiToolsTest, ReadsDocumentsOfTheSignedInTenant)
{
    std::string const body
        = R"({"type":"doc","content":[{"type":"heading","content":[{"type":"text","text":"Worms"}]},)"
          R"({"type":"image","attrs":{"src":"data:image/png;base64,iVBO"}}]})";
    add({ { 42, "Compost", body, { .space = 3, .summary = "Short" } }, { 43, "Other", "", { .tenant = 2 } } });
    run("UPDATE docs SET body = NULL, body_text = 'plain' WHERE id = 43");
    EXPECT_EQ(text("zelvik_read_doc", { { "id", " 42 " } }), "# Compost\n\n# Worms\n\n![image]((picture))");
    auto const source = catalogue.call(context, "zelvik_read_doc", { { "id", 42 }, { "source", true } }).value();
    EXPECT_EQ(source.find("content")->array()->at(0).textAt("text"), "# Compost\n\n" + body) << "for the pages";
    EXPECT_EQ(data("zelvik_read_doc", { { "id", 42 } }),
        R"({"id":42,"space_id":3,"summary":"Short","title":"Compost","updated_at":"2026-03-14T09:00:00Z"})");
    EXPECT_THAT(data("zelvik_read_doc", { { "id", 42 } }, "structuredContent"),
        StartsWith(R"x({"body":"# Worms\n\n![image]((picture))","id":42,)x"));
    EXPECT_EQ(source.find("structuredContent")->find("body"), nullptr) << "the pages take it from the text";
    EXPECT_EQ(text("zelvik_read_doc"), "error: id is required");
    EXPECT_EQ(
        text("zelvik_read_doc", { { "id", -1 } }), "error: document -1 not found in local cache - sync may be pending");
    EXPECT_EQ(
        text("zelvik_read_doc", { { "id", 43 } }), "error: document 43 not found in local cache - sync may be pending");

    ASSERT_TRUE(config.change([](Config& changed) { changed.tenant_id = 2; }));
    EXPECT_EQ(text("zelvik_read_doc", { { "id", 43 } }), "# Other\n\nplain");
}

TEST_F(WikiToolsTest, ListsDocumentsAndSpaces)
{
    EXPECT_EQ(text("zelvik_list_documents"), "Documents in the synced local cache (total: 0):\n  (no results)");
    EXPECT_EQ(text("zelvik_list_spaces"), "Spaces:\n  (none)");
    EXPECT_EQ(data("zelvik_list_spaces"), R"({"rows":null})");

    add({ { 1, "a", "", { .created = "2024-05-01T00:00:00Z", .author = 7, .summary = "First" } }, { 2, "b", "" } });
    run("INSERT INTO spaces VALUES (5, 1, 'Kitchen', NULL, ''), (4, 1, 'Shed', 'shed', ''), (6, 2, 'Attic', '', '')");
    EXPECT_EQ(text("zelvik_list_documents", { { "limit", 1000 } }),
        "Documents in the synced local cache (total: 2):\n"
        "- [1] a\n  created_at: 2024-05-01T00:00:00Z; created_by_id: 7; updated_at: 2026-03-14T09:00:00Z; space_id: "
        "<nil>\n  First\n"
        "- [2] b\n  created_at: ; created_by_id: <nil>; updated_at: 2026-03-14T09:00:00Z; space_id: <nil>\n");
    EXPECT_EQ(data("zelvik_list_documents", { { "created_by_me", true }, { "limit", 1000 } }),
        R"({"limit":200,"offset":0,"rows":[{"id":1,"title":"a","summary":"First","space_id":null,)"
        R"("created_at":"2024-05-01T00:00:00Z","created_by_id":7,"updated_at":"2026-03-14T09:00:00Z"}],"total":1})");
    EXPECT_EQ(text("zelvik_list_spaces"), "Spaces:\n- [5] Kitchen\n- [4] Shed\n");
    EXPECT_EQ(data("zelvik_list_spaces"),
        R"({"rows":[{"id":5,"name":"Kitchen","slug":""},{"id":4,"name":"Shed","slug":"shed"}]})");

    cache->close();
    EXPECT_EQ(text("zelvik_list_documents"), "error: list documents: database is closed");
    EXPECT_EQ(text("zelvik_list_spaces"), "error: list spaces: database is closed");
    EXPECT_EQ(text("zelvik_list_recent"), "error: list recent: database is closed");
}

TEST_F(WikiToolsTest, WebToolsRequireWebAccess)
{
    auto const disabled = "error: web access disabled - the user must grant external access to use web tools";
    EXPECT_EQ(text("web_search", { { "query", "worms" } }), disabled);
    EXPECT_EQ(text("web_fetch"), disabled);
    EXPECT_THAT(names(catalogue.openAIToolSchemas(context)),
        ElementsAre("zelvik_search", "zelvik_read_doc", "zelvik_list_recent", "zelvik_list_documents",
            "zelvik_list_spaces", "propose_edit"));

    ASSERT_TRUE(config.change([](Config& changed) { changed.allow_web_access = true; }));
    EXPECT_EQ(text("web_search", { { "query", "worms" }, { "limit", 11 } }),
        "Search results:\n- [worms](https://a.example)\n- [5](https://b.example)\n");
    EXPECT_EQ(text("web_search"), "error: query is required");
    EXPECT_EQ(text("web_fetch"), "error: url is required");
    EXPECT_EQ(text("web_fetch", { { "url", "file:///etc/passwd" } }), "error: only http and https URLs are allowed");
    EXPECT_EQ(names(catalogue.openAIToolSchemas(context)).size(), 8u);
    EXPECT_EQ(catalogue.definitions(context).size(), 5u) << "the other tools are listed only for the local chat";
}

TEST_F(WikiToolsTest, ProposesEditsWithoutApplyingThem)
{
    auto const ops = "error: invalid op: must be one of replace_selection, spellcheck, insert, replace_document";
    EXPECT_EQ(text("propose_edit", { { "op", "delete" }, { "content", "x" } }), ops);
    EXPECT_EQ(text("propose_edit", { { "op", 1 } }), ops);
    EXPECT_EQ(text("propose_edit", { { "op", "insert" }, { "content", "" } }), "error: content is required");
    std::string const half(256 << 10, '<');
    EXPECT_EQ(text("propose_edit", { { "op", "insert" }, { "content", half }, { "explanation", half + "!" } }),
        "error: the edit exceeds the 524288 byte limit");

    auto const result
        = catalogue.invokeTool(context, "propose_edit", { { "op", "insert" }, { "content", "# Hi " } }).value();
    EXPECT_EQ(result.find("structuredContent"), nullptr);
    EXPECT_EQ(json::encode(*result.find("_meta")),
        R"({"contentJson":"{\"type\":\"doc\",\"content\":[{\"type\":\"heading\",\"attrs\":{\"level\":1},)"
        R"(\"content\":[{\"type\":\"text\",\"text\":\"Hi\"}]}]}","contentMarkdown":"# Hi ","editProposal":true,)"
        R"("explanation":"","op":"insert"})");
}

} // namespace
} // namespace zelvik::wiki
