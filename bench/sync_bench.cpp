/*
 * Measures how fast documents get from a fake cloud on this machine into a SQLite cache. One
 * benchmark sets a full CloudSync against a plain loop that fetches with curl, parses and inserts
 * the same pages. The other measures the time and the traffic of a sync that finds nothing new.
 * The fake cloud encodes its pages before any timing begins, serves them on its own thread and
 * counts the bytes, which the idle benchmark takes after each sync to keep them apart.
 */
#include "base/log.h"
#include "base/number.h"
#include "base/time_text.h"
#include "benchmarks.h"
#include "figures.h"
#include "lib/documents/body_text.h"
#include "net/http_server.h"
#include "sample_text.h"
#include "sync/cloud_sync.h"
#include "testing/temporary_home.h"
#include "wiki/document_writer.h"

#include <atomic>
#include <curl/curl.h>
#include <map>
#include <sqlite3.h>
#include <thread>

namespace zelvik::bench {

namespace {

constexpr int documents = 2000;
constexpr int documentSize = 10 << 10;
// Must divide `documents` evenly: the fake cloud fills whole pages, and the baseline computes the
// number of pages as 2000 / 100 = 20.
constexpr int pageSize = 100;

// The fake cloud encodes this and the baseline decodes it. `total` counts all documents, not the
// rows of this page.
struct Page {
    std::vector<wiki::remoteDoc> rows;
    std::int64_t total = documents;
    static constexpr auto fields = json::fields(json::field("rows", &Page::rows), json::field("total", &Page::total));
};

// A fake cloud that serves pre-encoded pages, so that only the client side is measured.
class FakeCloud {
public:
    FakeCloud()
    {
        SampleText sample;
        constexpr auto newest = std::chrono::sys_days(std::chrono::year(2026) / 3 / 14);
        // The inner loop advances id, so page 1 holds 1 to 100 and page 20 holds 1901 to 2000.
        // Each document is a minute older than the one before, which puts the newest first.
        for (std::uint64_t id = 1; id <= documents;) {
            Page page;
            for (int row = 0; row < pageSize; ++row, ++id) {
                page.rows.push_back({ .ID = id,
                    .Title = sample.words(40),
                    .Body = sample.tiptapDocument(documentSize),
                    .Summary = sample.words(100),
                    .Visibility = "workspace",
                    .UpdatedAt = formatRfc3339(newest - std::chrono::minutes(id)) });
            }
            pages_.push_back(json::encode(page));
            if (newest_.empty()) {
                // The larger size comes first because the same page is cut down twice: 100 rows to
                // 10, then 10 to 1.
                for (std::size_t const size : { 10, 1 }) {
                    page.rows.resize(size);
                    newest_[size] = json::encode(page);
                }
            }
        }
        server_ = http::Server::listen(0, std::bind_front(&FakeCloud::handle, this), silentLog()).value();
        serving_ = std::jthread([this] { (void)server_->serve(); });
    }
    // Lets serve() return. The members are destroyed after this in reverse order, so serving_ is
    // joined while server_ still exists; without the shutdown that join would not end.
    ~FakeCloud() { server_->shutdown({}); }

    std::string base() const { return fmt::format("http://127.0.0.1:{}", server_->port()); }
    // Reads and resets in one step, so each call returns the bytes sent since the previous one.
    std::size_t takeSentBytes() { return sent_.exchange(0); }

private:
    void handle(http::Request& request, http::Reply& reply)
    {
        // Without a page number this is page 1. "page=3" gives pages_[2], while "pageSize=10" or
        // "pageSize=1" gives the small first page whatever the number. Any other size, or none,
        // gets a full page of 100.
        auto const number = text::toNumber<std::size_t>(request.queryValue("page")).value_or(1);
        auto const few = newest_.find(text::toNumber<std::size_t>(request.queryValue("pageSize")).value_or(0));
        auto const& page = few == newest_.end() ? pages_.at(number - 1) : few->second;
        sent_ += page.size();
        reply.headers.set("Content-Type", "application/json");
        reply.send(200, page);
    }

    std::vector<std::string> pages_;
    std::map<std::size_t, std::string> newest_; // smaller first pages, by their size
    std::atomic<std::size_t> sent_ = 0;
    std::unique_ptr<http::Server> server_;
    std::jthread serving_;
};

// The baseline: read a page, parse it, insert its rows.
Result<> syncBaseline(std::string const& base, std::string const& cachePath)
{
    std::unique_ptr<CURL, void (*)(CURL*)> const curl(curl_easy_init(), curl_easy_cleanup);
    std::string body;
    curl_easy_setopt(curl.get(), CURLOPT_WRITEDATA, &body);
    // The plus sign turns the lambda into a plain function pointer, which curl needs because its
    // variadic parameter would take the lambda object as it is. Returning less than the full size
    // would make curl abort the transfer.
    curl_easy_setopt(
        curl.get(), CURLOPT_WRITEFUNCTION, +[](char* data, std::size_t size, std::size_t count, void* to) {
            static_cast<std::string*>(to)->append(data, size * count);
            return size * count;
        });

    sqlite3* opened = nullptr;
    sqlite3_open(cachePath.c_str(), &opened);
    std::unique_ptr<sqlite3, int (*)(sqlite3*)> const cache(opened, sqlite3_close);
    sqlite3_exec(opened, "PRAGMA synchronous=NORMAL; BEGIN", nullptr, nullptr, nullptr);
    sqlite3_stmt* prepared = nullptr;
    sqlite3_prepare_v2(opened,
        "INSERT INTO docs (id, tenant_id, title, body, body_text, summary, visibility, updated_at, cached_at) "
        "VALUES (?, 1, ?, ?, ?, ?, ?, ?, '')",
        -1, &prepared, nullptr);
    // Declared after `cache` and so destroyed before it, on the error paths too. sqlite3_close
    // refuses to close a database that still has a prepared statement.
    std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)> const insert(prepared, sqlite3_finalize);

    for (int number = 1; number <= documents / pageSize; ++number) {
        // The write callback appends, so without this the second page would follow the first and
        // the text would no longer parse.
        body.clear();
        curl_easy_setopt(curl.get(), CURLOPT_URL, fmt::format("{}/?page={}", base, number).c_str());
        if (curl_easy_perform(curl.get()) != CURLE_OK)
            return fail("page {} can't be read", number);
        for (auto const& row : TRY(json::decode<Page>(body)).rows) {
            auto const text = flattenBodyText(row.Body);
            sqlite3_bind_int64(prepared, 1, static_cast<std::int64_t>(row.ID));
            // Parameters 2 to 7 follow the order of the INSERT; tenant_id is written into the
            // statement and has none. SQLITE_STATIC means that SQLite keeps the pointers without
            // copying, so `row` and `text` must live until the step is done.
            for (int column = 2;
                 auto const* value : { &row.Title, &row.Body, &text, &row.Summary, &row.Visibility, &row.UpdatedAt })
                sqlite3_bind_text(prepared, column++, value->data(), static_cast<int>(value->size()), SQLITE_STATIC);
            if (sqlite3_step(prepared) != SQLITE_DONE)
                return fail("insert: {}", sqlite3_errmsg(opened));
            // A statement that has been stepped takes new values only after a reset.
            sqlite3_reset(prepared);
        }
    }
    if (sqlite3_exec(opened, "COMMIT", nullptr, nullptr, nullptr) != SQLITE_OK)
        return fail("commit: {}", sqlite3_errmsg(opened));
    return {};
}

Result<> measureSync()
{
    FakeCloud cloud;
    std::vector<double> ours, theirs;
    for (int round = 0; round < 5; ++round) {
        // New in each round, so that both syncs start with an empty cache.
        testing::TemporaryHome const home;
        ConfigStore const config(
            home / "config.json", { .api_base = cloud.base(), .access_token = "bench", .tenant_id = 1 });
        auto const cache = TRY(OpenDB(home / "ours.db"));
        TRY(OpenDB(home / "theirs.db")); // creates the tables

        Result<std::size_t> synced;
        ours.push_back(timed(
            [&] { synced = sync::CloudSync(config, *cache, silentLog(), {}).SyncDocuments(Context::background()); }));
        // A sync that left documents out would look fast, so its time counts only if all 2000
        // arrived.
        if (TRY(synced) != documents)
            return fail("only {} documents were synced", *synced);
        Result<> done;
        theirs.push_back(timed([&] { done = syncBaseline(cloud.base(), (home / "theirs.db").string()); }));
        TRY(done);
    }
    // Relative to the baseline, so that it suits slow and fast machines: if the baseline takes 100
    // ms, the sync may take 150 ms.
    auto const limit = 1.5 * median(theirs);
    print({ "Sync of 2,000 documents of 10 KB", formatTime(median(ours)), formatTime(median(theirs)),
        "read, parse and insert", fmt::format("1.5 x = {}", formatTime(limit)), median(ours) <= limit });
    return {};
}

// What every desktop does every five minutes.
Result<> measureIdleSync()
{
    FakeCloud cloud;
    testing::TemporaryHome const home;
    ConfigStore const config(
        home / "config.json", { .api_base = cloud.base(), .access_token = "bench", .tenant_id = 1 });
    auto const cache = TRY(OpenDB(home / "cache.db"));
    sync::CloudSync sync(config, *cache, silentLog(), {});
    auto const context = Context::background();

    Result<std::size_t> synced;
    auto const first = timed([&] { synced = sync.SyncDocuments(context); });
    TRY(synced);
    auto const all = cloud.takeSentBytes();
    TRY(sync.SyncDocuments(context, sync::Extent::Changes)); // looks again for documents as new as the newest one
    // Discards the bytes of the sync above, which would otherwise count towards the first round.
    cloud.takeSentBytes();

    std::vector<double> times;
    std::size_t bytes = 0;
    for (int round = 0; round < 20; ++round) {
        times.push_back(timed([&] { synced = sync.SyncDocuments(context, sync::Extent::Changes); }));
        TRY(synced);
        // The largest traffic of the 20 rounds counts, but for the time it is the median, since a
        // single slow round may be due to the machine.
        bytes = std::max(bytes, cloud.takeSentBytes());
    }
    // Both limits must hold. The traffic is compared in bytes, 50 << 10 = 51,200, but shown
    // rounded down: 51,300 bytes would appear as 50 KB and still fail.
    print({ "Sync when no document has changed", fmt::format("{} KB, {}", bytes >> 10, formatTime(median(times))),
        fmt::format("{} KB, {}", all >> 10, formatTime(first)), "the first sync", "50 KB, 10 ms",
        bytes <= 50 << 10 && median(times) <= 10 });
    return {};
}

Benchmark const benchmark("sync", measureSync);
Benchmark const idleBenchmark("idle-sync", measureIdleSync);

} // namespace

} // namespace zelvik::bench
