// A small offline wiki for tests.
#pragma once

#include "core/config_file.h"
#include "testing/temporary_home.h"
#include "wiki/wiki_queries.h"

#include <gtest/gtest.h>

namespace zelvik::testing {

class TestWiki : public ::testing::Test {
protected:
    struct Details {
        std::int64_t tenant = 1;
        std::optional<std::int64_t> space = {};
        std::string_view updated = "2026-03-14T09:00:00Z";
        bool archived = false;
        std::optional<std::string_view> created = {};
        std::optional<std::int64_t> author = {};
        std::optional<std::string_view> summary = {};
    };
    struct Document {
        std::int64_t id = 0;
        std::string_view title;
        std::string_view text;
        Details details = {};
    };

    void add(std::vector<Document> const& documents)
    {
        for (auto const& [id, title, text, details] : documents) {
            run("INSERT INTO docs (id, tenant_id, title, body, body_text, summary, doc_space_id, is_archived, "
                "created_at, created_by_id, updated_at, cached_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, '')",
                id, details.tenant, title, text, text, details.summary, details.space, details.archived,
                details.created, details.author, details.updated);
        }
    }

    template <class... Arguments>
    void run(std::string_view sql, Arguments const&... arguments)
    {
        auto const done = cache->write(context, [&](sqlite::Connection& connection) -> Result<> {
            TRY(connection.run(sql, arguments...));
            return {};
        });
        ASSERT_TRUE(done) << done.error().text();
    }

    template <class Row>
    static std::vector<std::int64_t> ids(Result<std::vector<Row>> const& rows)
    {
        EXPECT_TRUE(rows) << rows.error().text();
        std::vector<std::int64_t> all;
        for (auto const& row : rows ? *rows : std::vector<Row>())
            all.push_back(row.id);
        return all;
    }

    Context const context = Context::background();
    TemporaryHome const home;
    ConfigStore config { home / "config.json",
        Config { .tenant_id = 1, .user_id = 7, .local_data_dir = home.path().string() } };
    std::unique_ptr<DB> const cache = OpenDB(home / "cache.db").value();
    wiki::WikiQueries const wiki { *cache };
};

} // namespace zelvik::testing
