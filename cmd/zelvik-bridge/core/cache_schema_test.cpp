#include "core/cache_schema.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <latch>
#include <thread>
#include <vector>

namespace zelvik {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

class CacheSchemaTest : public testing::Test {
protected:
    void SetUp() override
    {
        folder_ = makeTemporaryFolder("zelvik-cache-").value();
        path_ = folder_ / "cache.db";
    }
    void TearDown() override { (void)removeAll(folder_); }

    std::unique_ptr<DB> open()
    {
        auto cache = OpenDB(path_);
        EXPECT_TRUE(cache) << cache.error().text();
        return *std::move(cache);
    }

    // Writes a file with an earlier release's schema and a running turn.
    void writeOldFile()
    {
        auto const old = DB::open(path_).value();
        auto const written = old->write(context_, [](sqlite::Connection& connection) {
            return connection.script(R"sql(
                CREATE TABLE docs (id INTEGER PRIMARY KEY, tenant_id INTEGER NOT NULL, title TEXT NOT NULL, body TEXT,
                    body_text TEXT, summary TEXT, slug TEXT, doc_space_id INTEGER, parent_id INTEGER, visibility TEXT,
                    is_published INTEGER NOT NULL DEFAULT 0, is_archived INTEGER NOT NULL DEFAULT 0,
                    updated_at TEXT NOT NULL, cached_at TEXT NOT NULL);
                INSERT INTO docs (id, tenant_id, title, updated_at, cached_at) VALUES (7, 1, 'Old', '', '');
                CREATE TABLE ai_runtime_turns (session_id TEXT NOT NULL, tenant_id INTEGER NOT NULL,
                    owner_user_id INTEGER NOT NULL, request_id TEXT NOT NULL, segment_id TEXT NOT NULL,
                    first_event_sequence INTEGER NOT NULL DEFAULT 0, last_event_sequence INTEGER NOT NULL DEFAULT 0,
                    status TEXT NOT NULL, created_at TEXT NOT NULL, updated_at TEXT NOT NULL,
                    PRIMARY KEY (session_id, request_id));
                INSERT INTO ai_runtime_turns VALUES ('s', 1, 1, 'r', 'g', 0, 0, 'running', '', '');
            )sql");
        });
        ASSERT_TRUE(written) << written.error().text();
    }

    // The first column of every row.
    std::vector<std::string> all(DB& cache, std::string_view sql)
    {
        std::vector<std::string> values;
        auto rows = cache.read(context_, sql).value();
        while (rows.next().value())
            values.emplace_back(rows.text(0));
        return values;
    }

    Result<> run(DB& cache, std::string_view sql)
    {
        return cache.write(context_, [&](sqlite::Connection& connection) -> Result<> {
            TRY(connection.run(sql));
            return {};
        });
    }

    Path folder_, path_;
    Context const context_ = Context::background();
};

TEST_F(CacheSchemaTest, CreatesTheSchemaOnlyOnce)
{
    auto const count = "SELECT type || ' ' || count(*) FROM sqlite_schema WHERE name NOT LIKE 'sqlite_%' "
                       "AND name NOT LIKE 'docs_fts_%' GROUP BY type ORDER BY type";
    auto const version = "PRAGMA schema_version";
    auto const cache = open();
    EXPECT_THAT(all(*cache, count), ElementsAre("index 10", "table 19", "trigger 5"));
    EXPECT_TRUE(std::filesystem::exists(path_.string() + "-wal"));
    EXPECT_THAT(all(*cache, "PRAGMA synchronous"), ElementsAre("1"));
    auto const before = all(*cache, version);
    EXPECT_EQ(all(*open(), version), before);

    EXPECT_FALSE(run(*cache, "INSERT INTO system_prompt_cache VALUES (2, 1, '', '')")) << "it holds one row";
}

TEST_F(CacheSchemaTest, IndexesTheDocumentListsOnce)
{
    writeOldFile();
    auto const cache = open();
    auto const count = "SELECT count(*) FROM sqlite_schema WHERE name LIKE 'idx_docs_list_%'";
    EXPECT_THAT(all(*cache, count), ElementsAre("0")) << "opening doesn't wait for them";
    ASSERT_TRUE(indexDocumentLists(context_, *cache));
    EXPECT_THAT(all(*cache, count), ElementsAre("2"));
    auto const again = cache->write(context_, [&](sqlite::Connection&) -> Result<> {
        EXPECT_TRUE(indexDocumentLists(context_, *open())) << "needs no write lock";
        return {};
    });
    EXPECT_TRUE(again);
}

TEST_F(CacheSchemaTest, OpensWhileAnotherProcessWrites)
{
    auto const writer = open();
    auto const opened = writer->write(context_, [&](sqlite::Connection&) -> Result<> {
        EXPECT_TRUE(OpenDB(path_));
        return {};
    });
    EXPECT_TRUE(opened);
}

TEST_F(CacheSchemaTest, KeepsTheFullTextIndexUpToDate)
{
    auto const cache = open();
    auto const find = [&](std::string_view words) {
        return all(*cache, fmt::format("SELECT rowid FROM docs_fts WHERE docs_fts MATCH '{}'", words));
    };
    ASSERT_TRUE(run(*cache,
        "INSERT INTO docs (id, tenant_id, title, body_text, updated_at, cached_at) "
        "VALUES (5, 1, 'Travelling', 'by train', '', '')"));
    EXPECT_THAT(find("travel"), ElementsAre("5")) << "stemmed";
    EXPECT_THAT(find("train"), ElementsAre("5"));
    ASSERT_TRUE(run(*cache, "UPDATE docs SET title = 'Budget'"));
    EXPECT_THAT(find("travel"), IsEmpty());
    EXPECT_THAT(find("budget train"), ElementsAre("5"));
    ASSERT_TRUE(run(*cache, "UPDATE docs SET summary = 'Paris', cached_at = 'later'"));
    ASSERT_TRUE(run(*cache, "UPDATE docs SET id = 6"));
    ASSERT_TRUE(run(*cache, "UPDATE docs SET cached_at = 'much later'"));
    EXPECT_THAT(find("budget paris"), ElementsAre("6"));
    EXPECT_TRUE(run(*cache, "INSERT INTO docs_fts (docs_fts, rank) VALUES ('integrity-check', 1)"));
    ASSERT_TRUE(run(*cache, "DELETE FROM docs"));
    EXPECT_THAT(find("budget OR train"), IsEmpty());
}

TEST_F(CacheSchemaTest, OnlyTheUserCanReadTheCache)
{
    for (bool const exists : { false, true }) {
        if (exists)
            std::filesystem::permissions(path_, std::filesystem::perms(0644));
        auto const cache = OpenDB(path_).value();
        for (auto const suffix : { "", "-wal", "-shm" })
            EXPECT_EQ(std::filesystem::status(path_.native() + suffix).permissions(), std::filesystem::perms(0600))
                << suffix;
    }
}

TEST_F(CacheSchemaTest, DeletesASessionWithItsRows)
{
    auto const cache = open();
    auto const written = cache->write(context_, [](sqlite::Connection& connection) {
        return connection.script(R"sql(
            INSERT INTO ai_runtime_sessions (id, tenant_id, owner_user_id, client_request_id, logical_conversation_id,
                feature, surface, status, permission_posture, created_at, updated_at)
                VALUES ('s', 1, 1, 'c', '', '', '', '', '', '', '');
            INSERT INTO ai_runtime_segments VALUES ('g', 's', 1, 1, 1, '', '', '', NULL, NULL, '', '');
            INSERT INTO ai_runtime_segment_transitions VALUES ('s', 1, 1, 'c', 'g', '', NULL, '');
            INSERT INTO ai_runtime_turns (session_id, tenant_id, owner_user_id, request_id, segment_id, status,
                created_at, updated_at) VALUES ('s', 1, 1, 'r', 'g', '', '', '');
            INSERT INTO ai_runtime_events VALUES ('s', 1, 1, 'g', 1, 'd', '', '', '');
            INSERT INTO ai_runtime_requests VALUES ('s', 1, 1, 'g', 'k', '', '', NULL, NULL, NULL, NULL, '', '');
        )sql");
    });
    ASSERT_TRUE(written) << written.error().text();
    EXPECT_THAT(all(*cache, "SELECT effect_class || ' ' || effect_state FROM ai_runtime_turns"),
        ElementsAre("reattachable admitted"));

    ASSERT_TRUE(run(*cache, "DELETE FROM ai_runtime_sessions"));
    for (char const* table : { "ai_runtime_segments", "ai_runtime_segment_transitions", "ai_runtime_turns",
             "ai_runtime_events", "ai_runtime_requests" })
        EXPECT_THAT(all(*cache, fmt::format("SELECT * FROM {}", table)), IsEmpty()) << table;
}

TEST_F(CacheSchemaTest, MigratesAnOldFileOpenedConcurrently)
{
    writeOldFile();
    constexpr int bridges = 8;
    std::latch start(bridges);
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < bridges; ++i) {
            threads.emplace_back([&] {
                start.arrive_and_wait();
                open();
            });
        }
    }
    auto const cache = open();
    EXPECT_THAT(
        all(*cache, "SELECT title FROM docs WHERE created_at IS NULL AND created_by_id IS NULL"), ElementsAre("Old"));
    EXPECT_THAT(all(*cache, "SELECT effect_class || ' ' || effect_state FROM ai_runtime_turns"),
        ElementsAre("reattachable legacy_running"));
}

TEST_F(CacheSchemaTest, ReportsWhyAFileCannotBeOpened)
{
    std::ofstream(path_) << "This is plain text, long enough for SQLite to read a whole file header.";
    EXPECT_EQ(OpenDB(path_).error().text(), "ping: file is not a database");
    EXPECT_THAT(OpenDB(folder_ / "missing" / "cache.db").error().text(), StartsWith("open: unable to open"));

    path_ = folder_ / "other.db";
    ASSERT_TRUE(run(*DB::open(path_).value(), "CREATE TABLE docs (id INTEGER PRIMARY KEY, tenant_id INTEGER)"));
    EXPECT_THAT(OpenDB(path_).error().text(), StartsWith("schema: no such column: updated_at"));
    EXPECT_THAT(all(*DB::open(path_).value(), "SELECT name FROM sqlite_schema"), ElementsAre("docs"))
        << "a failed migration leaves the file unchanged";
}

} // namespace
} // namespace zelvik
