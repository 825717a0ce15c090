// The offline cache as assistants query it: search, read and list. Every query sees one tenant's documents only;
// writing is others' business.
#pragma once

#include "core/cache_schema.h"
#include "wiki/document_filters.h"

#include <optional>
#include <vector>

namespace zelvik::wiki {

// Whose documents, and in which of their spaces: in all of them unless the space is above 0. One scope, taken once,
// serves the whole of a search.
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

    static constexpr auto fields = json::fields(json::field("id", &docRow::id), json::field("title", &docRow::title),
        json::field("snippet", &docRow::snippet), json::field("space_id", &docRow::space_id),
        json::field("updated_at", &docRow::updated_at));
};

struct fullDoc {
    std::int64_t id = 0;
    std::string title;
    std::string body;      // as the cloud keeps it: a TipTap tree or plain text
    std::string body_text; // what the full-text index reads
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
    std::int64_t total = 0; // of all that match; the rows are one page of them
    std::vector<documentMetadataRow> rows;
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

    // Best matches first. The query is in FTS5's own language; a text that isn't fails with Cause::Database, and
    // sanitizeFTSQuery() makes one of it that is.
    Result<std::vector<docRow>> searchFTS(Context const&, WikiScope, std::string_view query, std::int64_t limit) const;

    // The same search, by ids alone: a snippet costs more than finding its document does.
    Result<std::vector<std::int64_t>> rankFTS(
        Context const&, WikiScope, std::string_view query, std::int64_t limit) const;
    // The row that searchFTS() would give for this document; none when it doesn't match.
    Result<std::optional<docRow>> readMatch(
        Context const&, std::uint64_t tenant, std::string_view query, std::int64_t id) const;

    // Newest first; a negative limit means all.
    Result<std::vector<docRow>> listRecent(Context const&, WikiScope, std::int64_t limit) const;

    // Fails when the tenant has no such document here.
    Result<fullDoc> readDoc(Context const&, std::uint64_t tenant, std::int64_t id) const;

    Result<DocumentList> listDocuments(Context const&, std::uint64_t tenant, DocumentFilters const&) const;

    Result<std::vector<spaceRow>> listSpaces(Context const&, std::uint64_t tenant) const;

private:
    DB& cache_;
};

// Rows whose columns are id, title, snippet, space and time of the last change.
Result<std::vector<docRow>> scanDocs(Result<sqlite::Rows>);

// Plain words of two or more letters or digits, each once, joined by OR.
std::string sanitizeFTSQuery(std::string_view text);

} // namespace zelvik::wiki
