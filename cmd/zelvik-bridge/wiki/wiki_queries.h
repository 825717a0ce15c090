// Read-only queries on the offline cache: search, read and list. Every query is limited to one tenant.
#pragma once

#include "cloud/cloud_client.h"
#include "core/cache_schema.h"
#include "wiki/document_filters.h"
#include "wiki/sync_mark.h"

#include <optional>
#include <vector>

namespace zelvik::wiki {

// The tenant and space of a query; a space of 0 or less means all spaces. A search uses one scope throughout.
struct WikiScope {
    std::uint64_t tenant = 0;
    std::int64_t space = 0;

    bool operator==(WikiScope const&) const = default;
};

struct docRow {
    std::int64_t id = 0;
    std::string title;
    std::string snippet;
    std::optional<std::int64_t> space_id;
    std::string updated_at;
    bool isArchived = false; // not a part of the result

    static constexpr auto fields = json::fields(json::field("id", &docRow::id), json::field("title", &docRow::title),
        json::field("snippet", &docRow::snippet), json::field("space_id", &docRow::space_id),
        json::field("updated_at", &docRow::updated_at));
};

struct fullDoc {
    std::int64_t id = 0;
    std::string title;
    std::string body;      // as in the cloud: a TipTap tree or plain text
    std::string body_text; // plain text, for the full-text index
    std::string summary;
    std::optional<std::int64_t> space_id;
    std::string updated_at;
};

struct documentMetadataRow {
    std::int64_t id = 0;
    std::string title;
    std::string summary;
    std::optional<std::int64_t> space_id;
    std::string created_at;
    std::optional<std::int64_t> created_by_id;
    std::string updated_at;

    static constexpr auto fields = json::fields(json::field("id", &documentMetadataRow::id),
        json::field("title", &documentMetadataRow::title), json::field("summary", &documentMetadataRow::summary),
        json::field("space_id", &documentMetadataRow::space_id),
        json::field("created_at", &documentMetadataRow::created_at),
        json::field("created_by_id", &documentMetadataRow::created_by_id),
        json::field("updated_at", &documentMetadataRow::updated_at));
};

struct DocumentList {
    std::int64_t total = 0; // counts all matches; `rows` is one page of them
    std::vector<documentMetadataRow> rows;
};

struct DocumentCounts {
    std::int64_t stored = 0; // on this computer, including those that were deleted in the cloud
    std::int64_t total = 0;  // in the cloud; 0 if unknown
};

struct spaceRow {
    std::int64_t id = 0;
    std::string name;
    std::string slug;

    static constexpr auto fields = json::fields(
        json::field("id", &spaceRow::id), json::field("name", &spaceRow::name), json::field("slug", &spaceRow::slug));
};

class WikiQueries {
public:
    explicit WikiQueries(DB& cache)
        : cache_(cache)
    {
    }

    // Best matches first. The query uses FTS5 syntax; an invalid one fails with Cause::Database. sanitizeFTSQuery()
    // turns any text into a valid one.
    Result<std::vector<docRow>> searchFTS(Context const&, WikiScope, std::string_view query, std::int64_t limit) const;

    // The same search, returning only ids: building a snippet costs more than finding the document.
    Result<std::vector<std::int64_t>> rankFTS(
        Context const&, WikiScope, std::string_view query, std::int64_t limit) const;
    // The row that searchFTS() would return for this document; none if it doesn't match.
    Result<std::optional<docRow>> readMatch(
        Context const&, std::uint64_t tenant, std::string_view query, std::int64_t id) const;

    // Newest first; a negative limit means all.
    Result<std::vector<docRow>> listRecent(Context const&, WikiScope, std::int64_t limit) const;

    // Fails with Cause::NotFound if the tenant has no such document.
    Result<fullDoc> readDoc(Context const&, std::uint64_t tenant, std::int64_t id) const;

    Result<DocumentList> listDocuments(Context const&, std::uint64_t tenant, DocumentFilters const&) const;

    Result<SyncMark> readSyncMark(Context const&, cloud::CloudAccount const&) const;
    Result<DocumentCounts> countDocuments(Context const&, cloud::CloudAccount const&) const;

    Result<std::vector<spaceRow>> listSpaces(Context const&, std::uint64_t tenant) const;

private:
    DB& cache_;
};

// Reads rows with the columns id, title, snippet, space id, update time and whether the document is archived.
Result<std::vector<docRow>> scanDocs(Result<sqlite::Rows>);

// The words of the text, each once, joined by OR. Single letters that only signs separate, as in "R&D", are one phrase.
std::string sanitizeFTSQuery(std::string_view text);

} // namespace zelvik::wiki
