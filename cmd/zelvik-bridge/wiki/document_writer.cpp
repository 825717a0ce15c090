/*
 * Writes documents and spaces received from the cloud into the local cache and reads documents
 * back. cached_at holds the time at which a row's data was requested. It lets upsertDoc recognise
 * late answers, lets removeOtherCloud tell old rows from new ones, and lets readStoredDoc ignore
 * rows older than a given time. For the same documents, removeOtherCloud has to run before
 * upsertDoc, which overwrites the creation times that it compares.
 */
#include "wiki/document_writer.h"

#include "base/time_text.h"
#include "lib/documents/body_text.h"

namespace zelvik::wiki {

namespace {

// The first part of WHERE rejects a late answer. If the row was requested at 10 with an update
// time of 5, an answer requested at 8 with update time 4 changes nothing. The second part skips a
// write that would change no content, and IS NOT is used because it treats NULLs as comparable
// values. cached_at is not compared, so an unchanged document keeps its old one. Without a
// creation time, the stored time and creator both stay.
constexpr auto upsertDocument = R"sql(
INSERT INTO docs (id, tenant_id, title, body, body_text, summary, slug, doc_space_id, parent_id, visibility,
    is_published, is_archived, created_at, created_by_id, updated_at, cached_at)
VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
ON CONFLICT (id) DO UPDATE SET
    tenant_id = excluded.tenant_id, title = excluded.title, body = excluded.body, body_text = excluded.body_text,
    summary = excluded.summary, slug = excluded.slug, doc_space_id = excluded.doc_space_id,
    parent_id = excluded.parent_id, visibility = excluded.visibility, is_published = excluded.is_published,
    is_archived = excluded.is_archived, created_at = ifnull(excluded.created_at, created_at),
    created_by_id = iif(excluded.created_at IS NULL, created_by_id, excluded.created_by_id),
    updated_at = excluded.updated_at, cached_at = excluded.cached_at
WHERE (docs.tenant_id <> excluded.tenant_id OR docs.cached_at < excluded.cached_at
        OR docs.updated_at <= excluded.updated_at)
    AND (docs.tenant_id, title, body, body_text, summary, slug, doc_space_id, parent_id, visibility, is_published,
        is_archived, updated_at, created_at, created_by_id)
    IS NOT (excluded.tenant_id, excluded.title, excluded.body, excluded.body_text, excluded.summary, excluded.slug,
        excluded.doc_space_id, excluded.parent_id, excluded.visibility, excluded.is_published, excluded.is_archived,
        excluded.updated_at, ifnull(excluded.created_at, created_at),
        iif(excluded.created_at IS NULL, created_by_id, excluded.created_by_id))
)sql";

// Keeps NULL apart from 0, which integer() alone could not express.
std::optional<std::uint64_t> optionalId(sqlite::Rows const& rows, int column)
{
    return rows.isNull(column) ? std::nullopt : std::optional<std::uint64_t>(rows.integer(column));
}

} // namespace

Result<> upsertDoc(
    sqlite::Connection& cache, std::uint64_t tenant, remoteDoc const& document, std::string_view requestedAt)
{
    // The values follow the column order of the INSERT. The searchable plain text is derived from
    // the body here, so the two cannot drift apart.
    auto const stored = cache.run(upsertDocument, document.ID, tenant, document.Title, document.Body,
        flattenBodyText(document.Body), document.Summary, document.Slug, document.DocumentSpaceID,
        document.ParentDocumentID, document.Visibility, document.IsPublished, document.IsArchived, document.CreatedAt,
        document.CreatedByID, document.UpdatedAt, requestedAt);
    if (!stored)
        return fail(stored.error().within(fmt::format("upsert doc {}", document.ID)));
    return {};
}

// Unlike upsertDoc this compares no times: any difference overwrites the row, and an identical
// space writes nothing, so its cached_at stays as it was.
Result<> upsertSpace(
    sqlite::Connection& cache, std::uint64_t tenant, remoteSpace const& space, std::string_view requestedAt)
{
    auto const stored = cache.run("INSERT INTO spaces (id, tenant_id, name, slug, cached_at) VALUES (?, ?, ?, ?, ?) "
                                  "ON CONFLICT (id) DO UPDATE SET tenant_id = excluded.tenant_id, name = "
                                  "excluded.name, slug = excluded.slug, cached_at = excluded.cached_at "
                                  "WHERE (spaces.tenant_id, name, slug) IS NOT (excluded.tenant_id, excluded.name, "
                                  "excluded.slug)",
        space.ID, tenant, space.Name, space.Slug, requestedAt);
    if (!stored)
        return fail(stored.error().within(fmt::format("upsert space {}", space.ID)));
    return {};
}

// Detects that the tenant's cached rows came from a different cloud that uses the same numbers. A
// document's creation time should not change, so one id with two creation times means two
// documents. The first such conflict deletes the tenant's rows older than `since` and returns
// true. Without a conflict, the result is false.
Result<bool> removeOtherCloud(
    sqlite::Connection& cache, std::uint64_t tenant, std::span<remoteDoc const> documents, std::string_view since)
{
    for (auto const& document : documents) {
        auto row = TRY(cache.query("SELECT created_at FROM docs WHERE id = ? AND tenant_id = ? AND cached_at < ?",
            document.ID, tenant, since));
        if (!TRY(row.next()))
            continue;
        auto const stored = parseRfc3339(row.text(0));
        auto const sent = parseRfc3339(document.CreatedAt.value_or(""));
        // A missing or unreadable time proves nothing either way, so the next document is tried.
        if (!stored || !sent)
            continue;
        // 2024-05-01T02:00:00+02:00 and 2024-05-01T00:00:00.4Z are 0.4 seconds apart and count as
        // equal.
        if (std::chrono::abs(*stored - *sent) < std::chrono::seconds(1)) { // perhaps in another notation
            // Raising cached_at to `since` confirms the row, so a conflict found on a later
            // document does not delete it.
            TRY(cache.run("UPDATE docs SET cached_at = ? WHERE id = ?", since, document.ID));
            continue;
        }
        // Must come before the docs are deleted, because the subquery finds the embeddings'
        // documents through them.
        TRY(cache.run("DELETE FROM embeddings WHERE tenant_id = ? AND doc_id IN "
                      "(SELECT id FROM docs WHERE tenant_id = ? AND cached_at < ?)",
            tenant, tenant, since));
        // SQL cannot bind a table name as a parameter, so it is formatted in from this fixed list.
        for (auto const* const table : { "docs", "spaces" })
            TRY(cache.run(fmt::format("DELETE FROM {} WHERE tenant_id = ? AND cached_at < ?", table), tenant, since));
        // One conflict settles the matter for the whole tenant, so the remaining documents need no
        // check.
        return true;
    }
    return false;
}

// A row cached before `since` counts as absent. The creation time and creator are not read, so
// they stay unset in the result, and passing it to upsertDoc would keep the stored ones.
Result<remoteDoc> readStoredDoc(
    Context const& context, sqlite::Pool& cache, std::uint64_t tenant, std::int64_t id, std::string_view since)
{
    auto row = TRY(cache.read(context,
        "SELECT id, title, body, summary, slug, doc_space_id, parent_id, visibility, is_published, is_archived, "
        "updated_at FROM docs WHERE tenant_id = ? AND id = ? AND cached_at >= ?",
        tenant, id, since));
    if (!TRY(row.next()))
        return fail(Error(fmt::format("document {} is not in the local cache", id), Cause::NotFound));
    // The column numbers follow the SELECT list above, so a change to one needs the same change in
    // the other.
    return remoteDoc {
        .ID = static_cast<std::uint64_t>(row.integer(0)),
        .Title = std::string(row.text(1)),
        .Body = std::string(row.text(2)),
        .Summary = std::string(row.text(3)),
        .Slug = std::string(row.text(4)),
        .DocumentSpaceID = optionalId(row, 5),
        .ParentDocumentID = optionalId(row, 6),
        .Visibility = std::string(row.text(7)),
        .IsPublished = row.integer(8) != 0,
        .IsArchived = row.integer(9) != 0,
        .UpdatedAt = std::string(row.text(10)),
    };
}

} // namespace zelvik::wiki
